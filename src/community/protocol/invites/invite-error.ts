export type InviteErrorCode = 'bounds' | 'bad-bundle' | 'owner-mismatch' | 'revoked' | 'expired' | 'bad-fragment';

/** An unusable invite. The messages are for logs; the UI chooses its text by the code. */
export class InviteError extends Error {
  override readonly name = 'InviteError';
  readonly code: InviteErrorCode;

  constructor(code: InviteErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const revokedInviteError = (): InviteError => new InviteError('revoked', 'this invite link has been revoked');
