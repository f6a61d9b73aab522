import 'fake-indexeddb/auto';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { DELETION_KIND, INVITE_BUNDLE_KIND } from '#src/core/nostr/kinds.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { dissolveCommunity } from '#src/community/admin/dissolve-community.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { DISCOVER_LISTING_KIND } from '#src/community/admin/listings/listing-events.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { liveCommunityEntries } from '#src/community/sync/list/live-entries.ts';
import type { CommunityListQueryData } from '#src/community/sync/list/types.ts';
import { type Missed, planTakeDown } from './take-down-community.tsx';
import { UnfinishedDissolutions } from './unfinished-dissolutions.tsx';

const owner = newMember();
const SignedIn = ({ children }: { readonly children: ReactNode }) => (
  <CurrentUserContext value={useCurrentUser()}>{children}</CurrentUserContext>
);

/** A device whose community is listed on Discover. */
async function openListed() {
  const device = await openSignedInDevice({ owner });
  const [relay] = device.relays;
  const content = await createInviteLink(device.access());
  const template = { kind: DISCOVER_LISTING_KIND, content, tags: [], created_at: nowSeconds() - 60 };
  const listing = signWithSecretKey(template, device.owner.sk, device.owner.pubkey);
  relay.add(listing);
  await writeFolded(foldStateKey(device.community.idHex), await device.state());
  const isDeletion = ({ kind, tags }: (typeof relay.events)[number]) =>
    kind === DELETION_KIND && tags.some(([name, value]) => name === 'e' && value === listing.id);
  return {
    device,
    isUnlisted: () => relay.events.some(isDeletion),
    /** The communities in the account's list. */
    joined: () => {
      const data = device.queryClient.getQueryData<CommunityListQueryData>(communityListKey(owner.pubkey));
      return data && liveCommunityEntries(data.list);
    },
    startAgain: () => {
      vi.useFakeTimers({ toFake: ['Date'], now: nowMs() + 120_000 });
      onTestFinished(() => void vi.useRealTimers());
      const screen = (
        <SignedIn>
          <UnfinishedDissolutions />
        </SignedIn>
      );
      return showScreen(screen, device.queryClient);
    },
  };
}

test('an interrupted dissolution removes the community and its listing at the next start', async () => {
  const { device, isUnlisted, joined, startAgain } = await openListed();
  // The page ends before it changes the account's list.
  await dissolveCommunity({ ...device.access(), changeList: () => Promise.reject(new Error('closed')) });

  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  const refuseEvents = ({ kind }: { readonly kind: number }) =>
    kind === INVITE_BUNDLE_KIND ? 'error: busy' : undefined;
  for (const each of device.relays) each.script({ refuseEvents });
  const close = startAgain();
  const title = 'Community dissolved, but not everything was taken down';
  await vi.waitFor(() => expect(toasts.map((toast) => toast.title)).toContain(title), 10_000);
  expect(joined()).toHaveLength(1);
  close();

  for (const each of device.relays) each.script();
  onTestFinished(startAgain());
  await vi.waitFor(() => expect(isUnlisted()).toBe(true), 10_000);
  await vi.waitFor(() => expect(joined()).toEqual([]), 10_000);
});

test('a listing that could not be removed is removed at the next start, although its link was revoked', async () => {
  const { device, isUnlisted, joined, startAgain } = await openListed();
  const unlistLinks = () => Promise.reject(new Error('busy'));
  const takeDown = planTakeDown(device.access(), { registered: [], unlistLinks });
  let missed: readonly Missed[] = [];
  await dissolveCommunity(device.access(), { retire: async () => (missed = await takeDown()) });
  expect([missed, joined()?.length]).toEqual([['listings'], 1]);

  onTestFinished(startAgain());
  await vi.waitFor(() => expect(isUnlisted()).toBe(true), 10_000);
  await vi.waitFor(() => expect(joined()).toEqual([]), 10_000);
});
