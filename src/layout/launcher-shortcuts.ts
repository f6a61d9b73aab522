import { useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { policyMediaUrl } from '#src/core/media/media-policy.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import {
  getMaxLauncherShortcuts,
  publishLauncherShortcuts,
  type LauncherShortcut,
} from '#src/core/native/launcher-shortcuts.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { parseAuthorEvent, type AuthorProfile } from '#src/core/profiles/author-profile.ts';
import { distinctName } from '#src/core/profiles/distinct-name.ts';
import { unencryptedPictureUrl } from '#src/core/profiles/imeta.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import {
  recentShareTargets,
  shareTargetsReady,
  subscribeShareTargets,
} from '#src/media/device/recent-share-targets.ts';
import { useDm17Conversations } from '#src/dm/conversation/use-dm17-conversations.ts';
import { planLauncherShortcuts, type ShortcutCandidate } from './plan-launcher-shortcuts.ts';

/** Many changes can come together. */
const PUBLISH_DELAY_MS = 5_000;
const NAME_CHARS = 12;

/** Publishes recent conversations as shortcuts in the Android launcher, where the share sheet finds them too. */
export function LauncherShortcuts(): null {
  const self = useCurrentUser().user?.pubkey;
  const policy = useMediaPolicy();
  const eventStore = useEventStore();
  const { conversations } = useDm17Conversations();
  const people = conversations.filter(({ peers }) => peers.length === 1);

  const publish = useEffectEvent(async () => {
    const shortcuts = planLauncherShortcuts(people, recentShareTargets(self), await getMaxLauncherShortcuts());
    if (shortcuts.length === 0) return;
    const authors = shortcuts.flatMap(({ peer }) => peer ?? []);
    const events = authors.length > 0 ? await (await eventStore).query([{ kinds: [0], authors }]) : [];
    const profiles = new Map(
      events.toSorted((a, b) => a.created_at - b.created_at).map((event) => [event.pubkey, parseAuthorEvent(event)]),
    );
    const describe = (shortcut: ShortcutCandidate): LauncherShortcut => {
      const { id, peer } = shortcut;
      const { iconUrl, label } = peer === undefined ? shortcut : shortcutFor(peer, profiles.get(peer));
      const icon = policyMediaUrl(iconUrl, policy);
      return { id, label, ...(icon && { iconUrl: icon }) };
    };
    await publishLauncherShortcuts(shortcuts.map(describe));
  });

  const signature = people.map(({ mineAt = 0, peers }) => `${peers[0]}:${mineAt}`).join();
  useEffect(() => {
    if (!self) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isCancelled = false;
    const plan = () => {
      clearTimeout(timer);
      // The next change tries again.
      if (!isCancelled) timer = setTimeout(() => void publish().catch(() => {}), PUBLISH_DELAY_MS);
    };
    plan();
    const stop = subscribeShareTargets(plan);
    shareTargetsReady().then(plan, plan);
    return () => {
      isCancelled = true;
      stop();
      clearTimeout(timer);
    };
  }, [self, signature]);
  return null;
}

function shortcutFor(pubkey: string, { event, metadata }: AuthorProfile = {}) {
  const name = metadata?.name || metadata?.display_name;
  return {
    label: name ? distinctName(pubkey, visibleName(name)) : `${safeNpubEncode(pubkey)?.slice(0, NAME_CHARS)}…`,
    iconUrl: unencryptedPictureUrl(event?.tags ?? [], metadata),
  };
}
