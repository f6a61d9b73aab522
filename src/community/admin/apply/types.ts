// Joining by application: what staff publish, what somebody answers, and what staff make of it.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { LanguageTexts } from '#src/i18n/language-texts.ts';

/** The secret belongs to all who hold the community's control root. */
export interface ApplyFormKey {
  readonly sk: Uint8Array;
  readonly pk: Pubkey;
}

export type ApplyQuestionType = 'short' | 'long' | 'choice';

export interface ApplyOption {
  readonly id: string;
  readonly text: LanguageTexts;
  /** Who chooses it answers in their own words. */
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
  /** Of a choice. */
  readonly options?: readonly ApplyOption[];
}

export interface ApplyForm {
  readonly status: 'open' | 'paused' | 'closed';
  readonly questions: readonly ApplyQuestion[];
  /** How many bits of proof of work an application has to carry. */
  readonly pow: number;
  /** After a refusal; null is never. */
  readonly retryAfterDays: number | null;
  /** How many new applications staff are shown a day. */
  readonly dailyLimit: number;
  /** Says why nobody can apply now. */
  readonly message?: LanguageTexts;
  readonly rules?: LanguageTexts;
  readonly community: string;
  readonly relays: readonly string[];
  /** The staff have another key by now. Older builds follow it; today only the owner's word counts. */
  readonly movedTo?: Pubkey;
}

export interface PublishedApplyForm {
  readonly descriptor: ApplyForm;
  readonly id: string;
  readonly pubkey: Pubkey;
  readonly createdAt: number;
  /** Where it was before. Present where the community's owner has said that this is the form. */
  readonly formerPubkeys?: readonly Pubkey[];
}

export type ApplyAnswer = string | { readonly option: string; readonly text?: string };
/** By question id. */
export type ApplyAnswers = Readonly<Record<string, ApplyAnswer>>;

export interface ApplicationPayload {
  readonly answers: ApplyAnswers;
  readonly lang: string;
  /** The event of the form that was answered. */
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
  /** The key of the form that was answered, where staff have read it. */
  readonly reader?: Pubkey | undefined;
}

export type ApplyReason = 'short' | 'offtopic' | 'rules' | 'other';

/** What an applicant is told. */
export interface DecisionPayload {
  readonly verdict: 'approve' | 'reject';
  /** Unix seconds; null is never. */
  readonly retryAfter?: number | null;
  readonly reason?: string;
  readonly comment?: string;
  /** Who sends the invite. */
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

/** What a member of staff has found. */
export interface Review {
  readonly by: Pubkey;
  readonly at: number;
  readonly verdict: 'approve' | 'reject' | 'spam';
  /** The key of the form by then. An approval from before the keys changed has brought an invite to the old ones. */
  readonly reader?: Pubkey | undefined;
  readonly reason?: string;
  readonly comment?: string;
  readonly retryAfter?: number | null;
}

export interface ApplicationQueueEntry extends Application {
  /** The first one is what holds. */
  readonly decision?: Review;
  readonly revisions: readonly Review[];
  readonly claim?: { readonly by: Pubkey; readonly at: number };
  /** The same person's earlier applications. */
  readonly history: readonly (Application & { readonly decision?: Review })[];
  /** Came before the person was allowed to try again. */
  readonly earlyRetry: boolean;
}

/** A record that was sealed for one reader, opened. */
export interface OpenedRecord {
  /** Has signed it. */
  readonly sender: Pubkey;
  readonly d: string;
  readonly content: string;
  readonly createdAt: number;
  /** For whom it was sealed. */
  readonly reader?: Pubkey | undefined;
}
