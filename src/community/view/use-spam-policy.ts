import { useEffect } from 'react';
import { useSettings } from '#src/core/config/use-setting.ts';
import { setSpamPolicy } from './chosen-spam-policy.ts';
import { type SpamPolicy, spamPolicyFor } from '#src/community/sync/rows/spam/spam-policy.ts';

/** The spam settings that the user has chosen. */
export function useSpamPolicy(): SpamPolicy {
  const { spamExemptBridged, spamSensitivity } = useSettings(['spamExemptBridged', 'spamSensitivity']);
  const policy = spamPolicyFor(spamSensitivity, spamExemptBridged);
  useEffect(() => setSpamPolicy(policy), [policy]);
  return policy;
}
