// Types for joining by application: the form, the answers, and the staff's reviews.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { LanguageTexts } from '#src/i18n/language-texts.ts';

/** A key that everyone with the community's control root can derive. */
export interface ApplyFormKey {
  readonly sk: Uint8Array;
  readonly pk: Pubkey;
}

export type ApplyQuestionType = 'short' | 'long' | 'choice';

export interface ApplyOption {
  readonly id: string;
  readonly text: LanguageTexts;
  /** Adds a text field to this option. */
  readonly freeText?: true;
}

export interface ApplyQuestion {
  readonly id: string;
  readonly type: ApplyQuestionType;
  readonly required: boolean;
  readonly text: LanguageTexts;
  /** In characters. */
  readonly minLength?: number;
  readonly maxLength?: number;
  /** For questions of type "choice". */
  readonly options?: readonly ApplyOption[];
}

export interface ApplyForm {
  readonly status: 'open' | 'paused' | 'closed';
  readonly questions: readonly ApplyQuestion[];
  /** Required proof of work of an application, in bits. */
  readonly pow: number;
  /** How long rejected applicants have to wait; `null` means forever. */
  readonly retryAfterDays: number | null;
  /** Maximum number of new applications that staff see per day. */
  readonly dailyLimit: number;
  /** Explains why applications are closed. */
  readonly message?: LanguageTexts;
  readonly rules?: LanguageTexts;
  readonly community: string;
  readonly relays: readonly string[];
  /** The staff's new key. Older builds follow it; current ones only trust the owner's signpost. */
  readonly movedTo?: Pubkey;
}

export interface PublishedApplyForm {
  readonly descriptor: ApplyForm;
  readonly id: string;
  readonly pubkey: Pubkey;
  readonly createdAt: number;
  /** Earlier keys of the form. Only present if the community's owner has confirmed this form. */
  readonly formerPubkeys?: readonly Pubkey[];
}

export type ApplyAnswer = string | { readonly option: string; readonly text?: string };
/** By question id. */
export type ApplyAnswers = Readonly<Record<string, ApplyAnswer>>;

export interface ApplicationPayload {
  readonly answers: ApplyAnswers;
  readonly lang: string;
  /** Event id of the answered form. */
  readonly descriptor: string;
  readonly rulesAccepted?: string;
  readonly profile?: { readonly name: string };
  readonly withdrawn?: true;
}

export interface Application {
  readonly id: string;
  readonly applicant: Pubkey;
  readonly content: ApplicationPayload;
  readonly createdAt: number;
  /** The form key for which it was encrypted, if staff have read it. */
  readonly reader?: Pubkey | undefined;
}

export type ApplyReason = 'short' | 'offtopic' | 'rules' | 'other';

/** What an applicant gets to see. */
export interface DecisionPayload {
  readonly verdict: 'approve' | 'reject';
  /** In unix seconds; `null` means forever. */
  readonly retryAfter?: number | null;
  readonly reason?: string;
  readonly comment?: string;
  /** The member who sends the invite. */
  readonly inviter?: string;
}

export interface Decision {
  readonly applicationId: string;
  readonly content: DecisionPayload;
  readonly createdAt: number;
}

export type ApplicantState =
  | { readonly kind: 'none'; readonly blockedUntil?: number | null }
  | { readonly kind: 'pending'; readonly application: Application }
  | { readonly kind: 'approved' | 'rejected'; readonly application: Application; readonly decision: Decision };

/** A staff member's verdict. */
export interface Review {
  readonly by: Pubkey;
  readonly at: number;
  readonly verdict: 'approve' | 'reject' | 'spam';
  /** The form's key at the time. An approval from before a key change came with an invite to the old keys. */
  readonly reader?: Pubkey | undefined;
  readonly reason?: string;
  readonly comment?: string;
  readonly retryAfter?: number | null;
}

export interface ApplicationQueueEntry extends Application {
  /** The first decision. It is the one that counts. */
  readonly decision?: Review;
  readonly revisions: readonly Review[];
  readonly claim?: { readonly by: Pubkey; readonly at: number };
  /** Earlier applications by the same person. */
  readonly history: readonly (Application & { readonly decision?: Review })[];
  /** Whether it was sent before the person was allowed to apply again. */
  readonly earlyRetry: boolean;
}

/** A decrypted record. */
export interface OpenedRecord {
  /** The account that signed it. */
  readonly sender: Pubkey;
  readonly d: string;
  readonly content: string;
  readonly createdAt: number;
  /** The public key for which it was encrypted. */
  readonly reader?: Pubkey | undefined;
}
