#include "cli/upgrade.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "cli/replace_program.h"
#include "io/http.h"
#include "io/standard_input.h"
#include "support/ascii.h"
#include "support/json_source.h"
#include "support/project.h"

namespace quillmere {

namespace {

constexpr std::size_t most_program_bytes = 1 << 30;

// The records of the release service's replies.

struct ReleaseAsset {
    std::string name, url;
    std::uint64_t size = 0;

    static constexpr std::string_view description = "struct ReleaseAsset";
    static constexpr bool needs_all_fields = true;
    static void for_each_field(auto& asset, auto&& visit) {
        visit("name", asset.name);
        visit("browser_download_url", asset.url);
        visit("size", asset.size);
    }
};

struct Release {
    std::string tag, name;
    bool draft = false, prerelease = false;
    std::vector<ReleaseAsset> assets;

    static constexpr std::string_view description = "struct Release";
    static constexpr bool needs_all_fields = true;
    static void for_each_field(auto& release, auto&& visit) {
        visit("tag_name", release.tag);
        visit("name", release.name);
        visit("draft", release.draft);
        visit("prerelease", release.prerelease);
        visit("assets", release.assets);
    }
};

struct ReleaseList {
    std::vector<Release> releases;
};

bool read_value(RecordSource& source, ReleaseList& list) { return read_value(source, list.releases); }

std::unexpected<CoreError> fail(std::string_view operation, const std::string& message) {
    return std::unexpected(make_error(ErrorKind::UpgradeError, {operation, message}));
}

/// The environment's word, or the build's.
std::string setting(const char* variable, std::string_view built_in) {
    const char* value = std::getenv(variable);
    return value ? value : std::string(built_in);
}

std::expected<std::string, HttpFailure> get(const std::string& url, std::size_t most_bytes) {
    return http_get({.url = url,
                     .user_agent = "quillmere-cli/" + std::string(program_version),
                     .most_bytes = most_bytes,
                     .only_encrypted = true});
}

std::string path_segment(std::string_view text) {
    std::string result;
    for (const char c : text) {
        char escaped[4];
        std::snprintf(escaped, sizeof escaped, "%%%02X", static_cast<unsigned char>(c));
        const bool plain = std::isalnum(static_cast<unsigned char>(c)) || std::string_view("-._~").contains(c);
        result += plain ? std::string(1, c) : escaped;
    }
    return result;
}

/// The record that a reply holds: a "release" with "release information", or "releases".
template <class Record>
std::expected<Record, CoreError> decode(const std::expected<std::string, HttpFailure>& reply, const std::string& name,
                                        const std::string& content) {
    if (!reply && !reply.error().in_body)
        return fail("fetch_" + name, "Failed to fetch " + content + ": " + reply.error().message);
    auto record = reply ? record_from_json<Record>(*reply) : std::unexpected(reply.error().message);
    if (record) return std::move(*record);
    return fail("parse_" + name, "Failed to parse " + name + " information: " + record.error());
}

/// The release with this tag, or the latest; before there is a stable one, the first that has assets.
std::expected<Release, CoreError> resolve_release(const std::optional<std::string>& tag) {
    const std::string api = setting("QUILLMERE_RELEASE_API", QUILLMERE_RELEASE_API);
    const std::string owner = setting("QUILLMERE_RELEASE_OWNER", QUILLMERE_RELEASE_OWNER);
    if (api.empty() || owner.empty()) {
        return fail(
            "fetch_release",
            "this build names no release service; QUILLMERE_RELEASE_API and QUILLMERE_RELEASE_OWNER can name one");
    }
    constexpr std::size_t most_bytes = 10 << 20;
    const std::string releases = api + "/repos/" + owner + "/quillmere/releases";
    const auto reply = get(releases + (tag ? "/tags/" + path_segment(*tag) : "/latest"), most_bytes);
    if (tag || reply || reply.error().status != 404) return decode<Release>(reply, "release", "release information");

    std::puts("No stable release found, checking for pre-releases...");
    auto list = decode<ReleaseList>(get(releases, most_bytes), "releases", "releases");
    if (!list) return std::unexpected(std::move(list.error()));
    const auto found =
        std::ranges::find_if(list->releases, [](const Release& release) { return !release.assets.empty(); });
    if (found == list->releases.end()) return fail("select_release", "No releases with assets found");
    return std::move(*found);
}

std::expected<std::string, CoreError> download(const ReleaseAsset& asset) {
    if (asset.size == 0) return fail("download", "The asset is empty");
    if (asset.size > most_program_bytes)
        return fail("download", "The asset is too large: " + std::to_string(asset.size) + " bytes");
    auto bytes = get(asset.url, asset.size);
    const std::string announced = "The asset was announced with " + std::to_string(asset.size) + " bytes, but ";
    if (bytes && bytes->size() != asset.size)
        return fail("download", announced + std::to_string(bytes->size()) + " bytes arrived");
    if (bytes) return std::move(*bytes);
    if (bytes.error().too_long) return fail("download", announced + "more arrived");
    if (bytes.error().in_body) return fail("download_read", bytes.error().message);
    return fail("download", "Failed to download asset: " + bytes.error().message);
}

std::expected<bool, CoreError> confirm(const std::string& question) {
    std::fputs(question.c_str(), stdout);
    if (std::fflush(stdout) != 0) {
        const int reason = errno;
        std::clearerr(stdout);  // it is told here, not once more at the end of the process
        return fail("prompt_flush", system_error_text(reason));
    }
    const auto line = read_line();
    if (!line) return fail("prompt_read", system_error_text(line.error().code));
    std::string answer = to_lower(line->value_or(""));
    const std::size_t start = std::min(answer.find_first_not_of(" \t\r"), answer.size());
    answer = answer.substr(start, answer.find_last_not_of(" \t\r") + 1 - start);
    return answer == "y" || answer == "yes";
}

}

std::expected<void, CoreError> run_upgrade(const UpgradeOptions& options) {
    const std::string version(program_version), path = program_path();
    std::printf("Quillmere Upgrade Tool\nCurrent version: %s\n\nDetected platform: %s\n", version.c_str(),
                release_asset.data());
    const auto release = resolve_release(options.version);
    if (!release) return std::unexpected(release.error());
    const char* const tag = release->tag.c_str();
    std::printf("Latest available version: %s\n", tag);
    if (!options.force && release->tag == version)
        return std::puts("You are already running the latest version!"), std::expected<void, CoreError>();

    const auto asset = std::ranges::find(release->assets, release_asset, &ReleaseAsset::name);
    if (asset == release->assets.end())
        return fail("select_asset", "No release asset found for platform: " + std::string(release_asset));
    std::printf("Found asset: %s (%llu bytes)\n", asset->name.c_str(), static_cast<unsigned long long>(asset->size));
    if (options.dry_run) {
        std::printf("Dry run mode - would upgrade from %s to %s\nWould download: %s\n", version.c_str(), tag,
                    asset->url.c_str());
        return {};
    }
    if (!options.force) {
        const auto confirmed = confirm("Do you want to upgrade from " + version + " to " + release->tag + "? [y/N]: ");
        if (!confirmed) return std::unexpected(confirmed.error());
        if (!*confirmed) return std::puts("Upgrade cancelled."), std::expected<void, CoreError>();
    }

    std::printf("Downloading %s...\n", asset->name.c_str());
    std::fflush(stdout);
    const auto program = download(*asset);
    if (!program) return std::unexpected(program.error());
    std::puts("Installing new version...");
    if (const auto failure = replace_program(path, *program)) return fail(failure->operation, failure->text);
    std::printf("Successfully upgraded to version %s!\nRun 'quillmere --version' to verify the new version.\n", tag);
    return {};
}

}
