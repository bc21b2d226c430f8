#pragma once

/// Of the creator's record in a packet. Files carry it, so it never changes.
inline constexpr const char* kCreatorAtomNamespace = "http://ns.corvane.example/creatorAtom/1.0/";
