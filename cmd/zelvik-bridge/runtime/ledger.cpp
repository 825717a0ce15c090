/*
 * Loads the ledger's AES key and uses it to seal and open references. The key's length is checked
 * when the file is read and again when a store is made, so a store holds a key of the right size.
 * The store keeps it in memory until its destructor wipes it.
 */
#include "runtime/ledger.h"

#include "base/crypto.h"
#include "base/time_text.h"
#include "core/shared_file.h"

namespace zelvik::runtime {

Result<std::string> loadOrCreateLocalAIRuntimeKey(Path const& localDataFolder)
{
    auto const path = localDataFolder / "ai-runtime.key";
    if (isMissing(path)) {
        auto created = TRY(crypto::randomBytes(crypto::aesKeySize));
        crypto::ScopedWipe const wipe(created);
        // Another process may have created the file since the check. The key is therefore read
        // back from the file below, and the one generated here is not returned.
        TRY(createIfMissing(path, created));
    }
    auto key = within("read local AI runtime key", readFile(path));
    if (key && key->size() != crypto::aesKeySize)
        key = fail("local AI runtime key has an invalid length");
    return key;
}

Result<std::unique_ptr<localAIRuntimeStore>> newLocalAIRuntimeStore(DB& db, std::string key, Clock const& clock)
{
    if (key.size() != crypto::aesKeySize)
        return fail("local AI runtime key: invalid key size {}", key.size());
    return std::unique_ptr<localAIRuntimeStore>(new localAIRuntimeStore(db, std::move(key), clock));
}

localAIRuntimeStore::localAIRuntimeStore(DB& db, std::string key, Clock const& clock)
    : db_(db)
    , key_(std::move(key))
    , clock_(clock)
{
}

localAIRuntimeStore::~localAIRuntimeStore()
{
    crypto::wipe(key_);
}

Result<std::string> localAIRuntimeStore::sealReference(
    std::string_view plaintext, std::string_view additionalData) const
{
    return crypto::sealAesGcm(key_, plaintext, additionalData);
}

Result<std::string> localAIRuntimeStore::openReference(std::string_view sealed, std::string_view additionalData) const
{
    // A value no longer than the nonce has nothing left to decrypt.
    if (sealed.size() <= crypto::aesGcmNonceSize)
        return fail(Error("local AI runtime encrypted reference is corrupt", Cause::Syntax));
    auto plaintext = crypto::openAesGcm(key_, sealed, additionalData);
    if (!plaintext)
        return fail("local AI runtime encrypted reference is unavailable");
    return plaintext;
}

std::string localAIRuntimeStore::now() const
{
    return formatRfc3339(clock_.now());
}

} // namespace zelvik::runtime
