// The built-in catalogue. Sizes and digests are those of the public listings at the pinned revisions.

#include "llmserver/manifest.h"

namespace zelvik::llmserver {

namespace {

constexpr std::int64_t GiB = 1 << 30;

std::string fileURL(std::string_view repository, std::string_view revision, std::string_view file)
{
    return fmt::format("https://huggingface.co/{}/resolve/{}/{}", repository, revision, file);
}

} // namespace

Manifest starterManifest()
{
    ManifestModel const chat {
        .id = "qwen3-4b-instruct-2507",
        .name = "Qwen3 4B Instruct",
        .description = "Answers questions about your documents and uses tools. A good choice for most computers.",
        .vendor = "Qwen",
        .family = "Qwen3",
        .parameters = "4B",
        .quantization = "Q4_K_M",
        .recommended = true,
        .size_bytes = 2'497'281'120,
        .min_ram_bytes = 6 * GiB,
        .context_window = 262'144,
        .best_for = { "chat", "tools" },
        .license = "Apache-2.0",
        .model_url = fileURL("unsloth/Qwen3-4B-Instruct-2507-GGUF", "a06e946bb6b655725eafa393f4a9745d460374c9",
            "Qwen3-4B-Instruct-2507-Q4_K_M.gguf"),
        .model_sha256 = "3605803b982cb64aead44f6c1b2ae36e3acdb41d8e46c8a94c6533bc4c67e597",
    };
    ManifestModel const smallChat {
        .id = "qwen3-1.7b",
        .name = "Qwen3 1.7B",
        .description = "A smaller chat model for computers with little memory.",
        .vendor = "Qwen",
        .family = "Qwen3",
        .parameters = "1.7B",
        .quantization = "Q8_0",
        .size_bytes = 1'834'426'016,
        .min_ram_bytes = 4 * GiB,
        .context_window = 32'768,
        .best_for = { "chat" },
        .license = "Apache-2.0",
        .model_url
        = fileURL("Qwen/Qwen3-1.7B-GGUF", "90862c4b9d2787eaed51d12237eafdfe7c5f6077", "Qwen3-1.7B-Q8_0.gguf"),
        .model_sha256 = "061b54daade076b5d3362dac252678d17da8c68f07560be70818cace6590cb1a",
    };
    ManifestModel const embedding {
        .id = "qwen3-embedding-0.6b",
        .name = "Qwen3 Embedding 0.6B",
        .description = "Finds documents by meaning, also when they use other words than your search.",
        .vendor = "Qwen",
        .family = "Qwen3",
        .parameters = "0.6B",
        .quantization = "Q8_0",
        .size_bytes = 639'150'592,
        .min_ram_bytes = 3 * GiB,
        .context_window = 32'768,
        .best_for = { "embeddings" },
        .license = "Apache-2.0",
        .model_url = fileURL("Qwen/Qwen3-Embedding-0.6B-GGUF", "370f27d7550e0def9b39c1f16d3fbaa13aa67728",
            "Qwen3-Embedding-0.6B-Q8_0.gguf"),
        .model_sha256 = "06507c7b42688469c4e7298b0a1e16deff06caf291cf0a5b278c308249c3e439",
    };
    ManifestModel const speech {
        .id = "whisper-base",
        .name = "Whisper Base",
        .description = "Transcribes recordings in many languages.",
        .vendor = "OpenAI",
        .family = "Whisper",
        .parameters = "74M",
        .format = "bin",
        .size_bytes = 147'951'465,
        .min_ram_bytes = 1 * GiB,
        .best_for = { "transcription" },
        .license = "MIT",
        .model_url = fileURL("ggerganov/whisper.cpp", "5359861c739e955e79d9a303bcbc70fb988958b1", "ggml-base.bin"),
        .model_sha256 = "60ed5bc3dd14eea856493d334349b405782ddcaf0028d4b5df4088345fba2efe",
    };
    return { .version = 1, .models = { chat, smallChat, embedding }, .speech_models = { speech } };
}

} // namespace zelvik::llmserver
