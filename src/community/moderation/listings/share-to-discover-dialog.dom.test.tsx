import 'fake-indexeddb/auto';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { DEFAULT_APP_RELAYS } from '#src/core/config/relays.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { listOutbox } from '#src/core/publish/outbox.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { pressButton, showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { ShareToDiscoverDialog } from './share-to-discover-dialog.tsx';

const LISTING_KIND = 3314;
const owner = newMember();

const SignedIn = ({ children }: { readonly children: ReactNode }) => (
  <CurrentUserContext value={useCurrentUser()}>{children}</CurrentUserContext>
);

test('an updated listing keeps its link, and unpublishing deletes it on all Discover relays', async () => {
  const device = await openSignedInDevice({ owner });
  const { idHex } = device.community;
  const relay = device.relays[0];
  const listed = await createInviteLink(device.access());
  const listing = { kind: LISTING_KIND, content: listed, tags: [], created_at: nowSeconds() - 60 };
  relay.add(signWithSecretKey(listing, device.owner.sk, device.owner.pubkey));
  vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 5_000 });
  await createInviteLink(device.access(), { label: 'For Ana alone' });
  vi.useRealTimers();
  const dialog = (
    <SignedIn>
      <ShareToDiscoverDialog communityId={idHex} onClose={() => {}} />
    </SignedIn>
  );
  onTestFinished(showScreen(dialog, device.queryClient));
  await pressButton('Update listing');
  const links = () => relay.events.flatMap(({ content, kind }) => (kind === LISTING_KIND ? [content] : []));
  await vi.waitFor(() => expect(links()).toEqual([listed, listed]), 5_000);

  relay.script({ refuseEvents: ({ kind }) => (kind === 5 ? 'error: busy' : undefined) });
  await vi.waitFor(() => expect(document.querySelector('button:disabled')).toBeNull(), 5_000);
  await pressButton('Unpublish from Discover');
  await vi.waitFor(async () => {
    const waiting = (await listOutbox()).filter(({ event }) => event.kind === 5);
    expect(waiting.map(({ relays }) => relays)).toEqual([DEFAULT_APP_RELAYS]);
  }, 5_000);
});
