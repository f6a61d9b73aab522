// The user's spam settings.
import type { AppConfig } from '#src/core/config/app-config.ts';

export type SpamSensitivity = AppConfig['spamSensitivity'];

export interface SpamPolicy {
  readonly sensitivity: SpamSensitivity;
  /** Ignores messages bridged from other networks. */
  readonly exemptBridged: boolean;
}

/** The number of copies that count as a flood, and as an echo. */
export const SPAM_THRESHOLDS: Readonly<Record<SpamSensitivity, { readonly min: number; readonly echo: number }>> = {
  relaxed: { min: 12, echo: 6 },
  standard: { min: 8, echo: 4 },
  strict: { min: 5, echo: 3 },
};

const policiesOf = (sensitivity: SpamSensitivity): readonly [plain: SpamPolicy, exempting: SpamPolicy] => [
  Object.freeze({ sensitivity, exemptBridged: false }),
  Object.freeze({ sensitivity, exemptBridged: true }),
];

const POLICIES = {
  relaxed: policiesOf('relaxed'),
  standard: policiesOf('standard'),
  strict: policiesOf('strict'),
};

/** Returns the same object for equal settings. */
export const spamPolicyFor = (sensitivity: SpamSensitivity = 'standard', exemptBridged = false): SpamPolicy =>
  POLICIES[sensitivity][exemptBridged ? 1 : 0];

export const DEFAULT_SPAM_POLICY = spamPolicyFor();
