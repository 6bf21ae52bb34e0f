/** Web names that Node has at run time but whose types @types/node keeps inside a module. */
type CryptoKey = import('node:crypto').webcrypto.CryptoKey;
type CryptoKeyPair = import('node:crypto').webcrypto.CryptoKeyPair;
type BufferSource = ArrayBufferView | ArrayBuffer;
