import { useEffect, useState } from 'react';
import { answerDecryptConsentPrompt, registerDecryptConsentPrompt } from '#src/accounts/login/decrypt-consent.ts';
import { useIsPageCovered, useUncoverPage } from '#src/core/sync/page-cover.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const DecryptConsentPrompt = lazyPart(
  'elsewhere',
  async () => (await import('./decrypt-consent-prompt.tsx')).DecryptConsentPrompt,
);

/** Asks the user when a screen needs many messages decrypted by a signer that may prompt for each. */
export function DecryptConsentGate() {
  const [isAsking, setIsAsking] = useState(false);
  const isPageCovered = useIsPageCovered();
  useUncoverPage(isAsking); // The page beneath waits for this answer, so its cover must go.
  useEffect(() => {
    const release = registerDecryptConsentPrompt(() => setIsAsking(true));
    return () => {
      release();
      answerDecryptConsentPrompt('declined');
    };
  }, []);
  if (!isAsking || isPageCovered) return null;
  const close = () => {
    setIsAsking(false);
    answerDecryptConsentPrompt('declined'); // Callers that still wait get a refusal, which isn't saved.
  };
  return (
    <AskedPart onFailure={close}>
      <DecryptConsentPrompt onDone={close} />
    </AskedPart>
  );
}
