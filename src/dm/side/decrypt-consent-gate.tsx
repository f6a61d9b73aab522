import { useEffect, useState } from 'react';
import { answerDecryptConsentPrompt, registerDecryptConsentPrompt } from '#src/accounts/login/decrypt-consent.ts';
import { useIsPageCovered, useUncoverPage } from '#src/core/sync/page-cover.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const DecryptConsentPrompt = lazyPart(
  'elsewhere',
  async () => (await import('./decrypt-consent-prompt.tsx')).DecryptConsentPrompt,
);

/** Asks the person when a screen wants many messages decrypted by a signer that may ask for each. */
export function DecryptConsentGate() {
  const [isAsking, setIsAsking] = useState(false);
  const isPageCovered = useIsPageCovered();
  useUncoverPage(isAsking); // The page that asked has nothing else to wait for.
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
    answerDecryptConsentPrompt('declined'); // Whoever still waits gets a no that is not kept.
  };
  return (
    <AskedPart onFailure={close}>
      <DecryptConsentPrompt onDone={close} />
    </AskedPart>
  );
}
