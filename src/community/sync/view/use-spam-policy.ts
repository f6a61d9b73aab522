import { useEffect } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { setSpamPolicy, type SpamPolicy, spamPolicyFor } from '#src/chat/timeline/fold/spam/spam-policy.ts';

/** What the person at this device has chosen in the settings. */
export function useSpamPolicy(): SpamPolicy {
  const { spamExemptBridged, spamSensitivity } = useAppContext().config;
  const policy = spamPolicyFor(spamSensitivity, spamExemptBridged);
  useEffect(() => setSpamPolicy(policy), [policy]);
  return policy;
}
