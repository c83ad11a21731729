import { CryptoDigestAlgorithm, digest } from 'expo-crypto'

type Digest = (bytes: Uint8Array<ArrayBuffer>) => Promise<Uint8Array>

/** SHA-256 by the platform, many times quicker than the one in JavaScript. */
export const platformSha256: Digest | undefined = async (bytes) =>
  new Uint8Array(await digest(CryptoDigestAlgorithm.SHA256, bytes))
