/// The namespaces of the properties that the engine reads and writes.
#pragma once

namespace xmp::ns {

inline constexpr const char* kRDF = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
inline constexpr const char* kXML = "http://www.w3.org/XML/1998/namespace";
inline constexpr const char* kDublinCore = "http://purl.org/dc/elements/1.1/";
inline constexpr const char* kBasic = "http://ns.adobe.com/xap/1.0/";
inline constexpr const char* kMediaManagement = "http://ns.adobe.com/xap/1.0/mm/";
inline constexpr const char* kRights = "http://ns.adobe.com/xap/1.0/rights/";
inline constexpr const char* kEvent = "http://ns.adobe.com/xap/1.0/sType/ResourceEvent#";
inline constexpr const char* kReference = "http://ns.adobe.com/xap/1.0/sType/ResourceRef#";
inline constexpr const char* kDynamicMedia = "http://ns.adobe.com/xmp/1.0/DynamicMedia/";
inline constexpr const char* kBroadcastWave = "http://ns.adobe.com/bwf/bext/1.0/";
inline constexpr const char* kIXML = "http://ns.adobe.com/ixml/1.0/";
inline constexpr const char* kCart = "http://ns.adobe.com/aes/cart/";
inline constexpr const char* kOutside = "urn:vtbackend:outside:";  // what stood outside the packet when it was written

}  // namespace xmp::ns
