/** How an encrypted upload is opened: the fields of its attachment tag. */
export interface AttachmentEncryption {
  readonly algorithm: string;
  readonly key: string;
  readonly nonce: string;
  /** SHA-256 of the plain file, when the sender named it. */
  readonly ox?: string;
}

/** A picture that media servers hold without being able to see it. */
export interface EncryptedImageRef {
  readonly url: string;
  /** Hex, like the nonce and the hash of the plain picture. */
  readonly key: string;
  readonly nonce: string;
  readonly hash: string;
}
