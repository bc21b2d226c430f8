/*
 * Cuts each text to its end and compares the whole list of tokens, covering runs of delimiters,
 * delimiters at either edge, several delimiters, none, and an empty text.
 */
#include "vtbackend/core/StringTokenizer.h"

#include <gtest/gtest.h>

#include <vector>

namespace vtb {
namespace {

using Tokens = std::vector<vidavad::UTF16String>;

TEST(StringTokenizer, CutsAtEachDelimiter) {
    const struct {
        vidavad::UTF16String text, delimiters;
        bool compress;
        Tokens tokens;
    } cases[] = {
        {u"a b  c", u" ", true, {u"a", u"b", u"c"}},
        {u"a b  c", u" ", false, {u"a", u"b", u"", u"c"}},
        {u"a ", u" ", false, {u"a"}},
        {u" a", u" ", true, {u"", u"a"}},
        {u"", u" ", true, {u""}},
        {u"a,b;;c", u",;", true, {u"a", u"b", u"", u"c"}},
        {u"a\u0394b", u"\u0394", false, {u"a", u"b"}},
        {u"a b", u"", false, {u"a b"}},
    };
    for (const auto& c : cases) {
        StringTokenizer tokenizer{&c.text, c.delimiters, 0, c.compress};
        Tokens tokens;
        vidavad::UTF16String token;
        // The position starts at 0 even for an empty text, so that yields one empty token before
        // kEnd.
        while (tokenizer.position != StringTokenizer::kEnd)
            tokens.push_back(StringTokenizer::NextToken(tokenizer, token));
        EXPECT_EQ(tokens, c.tokens) << vidavad::UTF16String(c.text).size();
        // Behind the end the call must also clear the token, which still holds the last one.
        EXPECT_EQ(StringTokenizer::NextToken(tokenizer, token), u"");
    }
}

}  // namespace
}  // namespace vtb
