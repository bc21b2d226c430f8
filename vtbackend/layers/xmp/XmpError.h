#pragma once

#include <exception>
#include <string>
#include <utility>

/// Every failure of the toolkit.
class XMP_Error : public std::exception {
public:
    enum : int {
        kBadPath = 102,
        kBadValue = 103,  // not a number, for example
        kBadXML = 201,    // the text is no XML
        kBadRDF = 202,    // it is XML, but no packet
        kFileTrouble = 301
    };

    XMP_Error(int inID, std::string inMessage) : mID(inID), mMessage(std::move(inMessage)) {}
    int GetID() const { return mID; }
    const char* what() const noexcept override { return mMessage.c_str(); }

private:
    int mID;
    std::string mMessage;
};
