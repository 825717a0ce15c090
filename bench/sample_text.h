// Deterministic sample text. As in natural language, a few words are frequent and most are rare.
#pragma once

#include <cmath>
#include <fmt/core.h>
#include <random>
#include <string>

namespace zelvik::bench {

class SampleText {
public:
    // A higher rank is a rarer word. Words differ in their first letters, so that no two share a stem.
    static std::string word(int rank)
    {
        std::string word;
        do {
            word += "bdfgklmnprstvz"[rank % 14];
            word += "aeiou"[rank / 14 % 5];
            rank /= 70;
        } while (rank > 0);
        return word + "k";
    }

    // A random rank in the range; lower ranks are more likely.
    int rank(int lowest, int highest)
    {
        auto const part = static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
        return static_cast<int>(lowest * std::pow(static_cast<double>(highest) / lowest, part));
    }

    std::string words(std::size_t bytes)
    {
        std::string text;
        while (text.size() < bytes)
            text.append(word(rank(1, 20'000))).append(" ");
        text.pop_back();
        return text;
    }

    // A document as the cloud stores it: headings, paragraphs, and bold words.
    std::string tiptapDocument(std::size_t bytes)
    {
        std::string document = R"({"type":"doc","content":[)";
        while (document.size() < bytes) {
            document += fmt::format(
                R"({{"type":"heading","attrs":{{"level":2}},"content":[{{"type":"text","text":"{}"}}]}},)"
                R"({{"type":"paragraph","content":[{{"type":"text","text":"{} "}},)"
                R"({{"type":"text","marks":[{{"type":"bold"}}],"text":"{}"}}]}},)",
                words(30), words(400), words(20));
        }
        return document + R"({"type":"paragraph"}]})";
    }

    // Between -0.5 and 0.5.
    float number() { return static_cast<float>(random_()) / static_cast<float>(std::mt19937::max()) - 0.5F; }

private:
    std::mt19937 random_; // used directly: the standard distributions differ between implementations
};

} // namespace zelvik::bench
