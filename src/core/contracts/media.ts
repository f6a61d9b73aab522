/** How an encrypted upload is opened: the fields of its attachment tag. */
export interface AttachmentEncryption {
  readonly algorithm: string;
  readonly key: string;
  readonly nonce: string;
  /** SHA-256 of the plain file, when the sender named it. */
  readonly ox?: string;
}
