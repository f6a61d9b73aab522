// What the app needs of libsecp256k1, with the library itself, as one file for `scripts/secp256k1.mjs`. All buffers lie
// in the module's memory and are allocated once.
#include "src/secp256k1.c"
#include "src/precomputed_ecmult.c"
#include "src/precomputed_ecmult_gen.c"

#define EXPORT(name) __attribute__((export_name(#name)))

extern unsigned char __heap_base[];
static unsigned char *next_free = __heap_base;

/** Nothing is ever freed. */
EXPORT(allocate) void *malloc(size_t bytes) {
  unsigned char *start = next_free;
  next_free += (bytes + 15) & ~(size_t)15;
  if (next_free > (unsigned char *)(__builtin_wasm_memory_size(0) * 65536)) abort();
  return start;
}

void free(void *start) { (void)start; }

void abort(void) { __builtin_trap(); }

void *memcpy(void *to, const void *from, size_t bytes) {
  for (size_t at = 0; at < bytes; at++) ((unsigned char *)to)[at] = ((const unsigned char *)from)[at];
  return to;
}

void *memset(void *to, int value, size_t bytes) {
  for (size_t at = 0; at < bytes; at++) ((unsigned char *)to)[at] = (unsigned char)value;
  return to;
}

int memcmp(const void *left, const void *right, size_t bytes) {
  const unsigned char *a = left, *b = right;
  for (size_t at = 0; at < bytes; at++) if (a[at] != b[at]) return a[at] - b[at];
  return 0;
}

size_t strlen(const char *text) {
  size_t length = 0;
  while (text[length]) length++;
  return length;
}

static secp256k1_context *context;

/** `seed`: 32 random bytes, which protect secret keys from being inferred from how long calculations take. */
EXPORT(start) int start(const unsigned char *seed) {
  context = secp256k1_context_create(SECP256K1_CONTEXT_NONE);
  return secp256k1_context_randomize(context, seed);
}

EXPORT(parseKey) int parse_key(secp256k1_xonly_pubkey *parsed, const unsigned char *key) {
  return secp256k1_xonly_pubkey_parse(context, parsed, key);
}

EXPORT(verify) int verify(const unsigned char *signature, const unsigned char *hash,
                          const secp256k1_xonly_pubkey *parsed) {
  return secp256k1_schnorrsig_verify(context, signature, hash, 32, parsed);
}

EXPORT(createKeypair) int create_keypair(secp256k1_keypair *keypair, const unsigned char *secret_key) {
  return secp256k1_keypair_create(context, keypair, secret_key);
}

EXPORT(publicKey) int public_key(unsigned char *key, const secp256k1_keypair *keypair) {
  secp256k1_xonly_pubkey parsed;
  return secp256k1_keypair_xonly_pub(context, &parsed, NULL, keypair) &&
         secp256k1_xonly_pubkey_serialize(context, key, &parsed);
}

EXPORT(sign) int sign(unsigned char *signature, const unsigned char *hash, const secp256k1_keypair *keypair,
                      const unsigned char *randomness) {
  return secp256k1_schnorrsig_sign32(context, signature, hash, keypair, randomness);
}

EXPORT(startHash) void start_hash(secp256k1_sha256 *hasher) { secp256k1_sha256_initialize(hasher); }

EXPORT(addToHash) void add_to_hash(secp256k1_sha256 *hasher, const unsigned char *data, size_t bytes) {
  secp256k1_sha256_write(hasher, data, bytes);
}

EXPORT(endHash) void end_hash(secp256k1_sha256 *hasher, unsigned char *hash) {
  secp256k1_sha256_finalize(hasher, hash);
}
