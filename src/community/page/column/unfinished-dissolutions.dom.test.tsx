import 'fake-indexeddb/auto';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { DELETION_KIND, INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { dissolveCommunity } from '#src/community/admin/dissolve-community.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { DISCOVER_LISTING_KIND } from '#src/community/admin/listings/listing-events.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { UnfinishedDissolutions } from './unfinished-dissolutions.tsx';

const owner = newMember();
const SignedIn = ({ children }: { readonly children: ReactNode }) => (
  <CurrentUserContext value={useCurrentUser()}>{children}</CurrentUserContext>
);

test('an interrupted dissolution removes the community and its listing at the next start', async () => {
  const device = await openSignedInDevice({ owner });
  const [relay] = device.relays;
  const content = await createInviteLink(device.access());
  const listing = { kind: DISCOVER_LISTING_KIND, content, tags: [], created_at: nowSeconds() - 60 };
  const { id } = signWithSecretKey(listing, device.owner.sk, device.owner.pubkey);
  relay.add(signWithSecretKey(listing, device.owner.sk, device.owner.pubkey));
  // The page ends before it changes the account's list.
  await dissolveCommunity({ ...device.access(), changeList: () => Promise.reject(new Error('closed')) });

  vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  const screen = (
    <SignedIn>
      <UnfinishedDissolutions />
    </SignedIn>
  );
  const isDeletion = ({ kind, tags }: (typeof relay.events)[number]) =>
    kind === DELETION_KIND && tags.some(([name, value]) => name === 'e' && value === id);
  const listed = () => {
    const data = device.queryClient.getQueryData<CommunityListQueryData>(communityListKey(owner.pubkey));
    return data && liveCommunityEntries(data.list);
  };
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  const refuseEvents = ({ kind }: { readonly kind: number }) =>
    kind === INVITE_BUNDLE_KIND ? 'error: busy' : undefined;
  for (const each of device.relays) each.script({ refuseEvents });
  const close = showScreen(screen, device.queryClient);
  const title = 'Community dissolved, but not everything was taken down';
  await vi.waitFor(() => expect(toasts.map((toast) => toast.title)).toContain(title), 10_000);
  expect(listed()).toHaveLength(1);
  close();

  for (const each of device.relays) each.script();
  onTestFinished(showScreen(screen, device.queryClient));
  await vi.waitFor(() => expect(relay.events.some(isDeletion)).toBe(true), 10_000);
  await vi.waitFor(() => expect(listed()).toEqual([]), 10_000);
});
