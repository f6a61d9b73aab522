import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { DmCallOffer } from './call-signals.ts';
import { IncomingCall } from './incoming-call.tsx';

test('the dialog of an incoming call names the caller', async () => {
  const offer = { author: MIRA, callId: '1' } as DmCallOffer;
  await renderMessages(<IncomingCall offer={offer} calls={{ accept: () => {}, decline: () => {} }} />);
  await expect.element(page.getByRole('dialog', { name: 'Incoming call' })).toHaveAccessibleDescription('Mira');
});
