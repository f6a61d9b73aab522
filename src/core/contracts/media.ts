/** How to decrypt an upload: the fields of its attachment tag. */
export interface AttachmentEncryption {
  readonly algorithm: string;
  readonly key: string;
  readonly nonce: string;
  /** SHA-256 of the plain file, if the sender included it. */
  readonly ox?: string;
}

/** An image stored encrypted on media servers. */
export interface EncryptedImageRef {
  readonly url: string;
  /** Hex, like the nonce and the hash of the plain image. */
  readonly key: string;
  readonly nonce: string;
  readonly hash: string;
}
