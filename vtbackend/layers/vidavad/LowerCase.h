#pragma once

namespace vidavad::utility {

/// The letters A to Z in lower case, all else as it is: for names that programs compare, whatever the language.
template <class Text>
Text ToLowerCase(Text inText) {
    for (auto& unit : inText)
        if (unit >= 'A' && unit <= 'Z') unit = static_cast<typename Text::value_type>(unit + ('a' - 'A'));
    return inText;
}

}  // namespace vidavad::utility
