import { Component, useContext, useEffect, useRef, useState } from 'react';
import { onBlocklistChange } from '#src/core/blocklist/blocklist.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { useHiddenMessages } from '#src/chat/timeline/list/hidden/use-hidden-messages.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isTouchedBy, type KeptScreen } from './kept-screen.ts';
import { channelAt, type ScreenStage, showScreensFirst } from './show-screens-first.ts';

const MAX_SCREENS = 6;
/** Slow phones have rendered the changes by then. */
const MAX_DRAWING_MS = 2_000;

/**
 * Slow phones take a while to render a channel. Meanwhile, this shows it as it was when the user left it. Render it
 * next to the room.
 */
export function LastScreens() {
  const { communityId } = useCommunityPage();
  const { pathname } = useLocation();
  const place = useRef<HTMLDivElement>(null);
  const stage = useRef<ScreenStage>(undefined);
  const [screens] = useState(() => new BoundedMap<string, KeptScreen>(MAX_SCREENS));
  useEffect(() => {
    const room = place.current?.parentElement?.querySelector('main');
    if (!place.current || !room) return undefined;
    stage.current = showScreensFirst({ communityId, place: place.current, room, screens });
    return () => stage.current?.close();
  }, [communityId, screens]);

  // Deleted messages must not reappear, not even briefly.
  const changedMs = useRef(-Infinity);
  useWireScopes((scopes) => {
    const isTouched = (channelId = '') => isTouchedBy(scopes, { communityId, channelId });
    if (isTouched(channelAt(pathname, communityId))) changedMs.current = deviceMs();
    for (const channelId of screens.keys()) if (isTouched(channelId)) screens.delete(channelId);
  });
  const { mutedPubkeys } = useContext(MuteListContext);
  const { hiddenIds } = useHiddenMessages();
  useEffect(() => () => screens.clear(), [screens, mutedPubkeys, hiddenIds]);
  const settings = useContext(AppContext);
  useEffect(() => {
    if (!settings) return undefined;
    let known = signatureOf(settings.getConfig());
    return settings.subscribe(() => {
      const signature = signatureOf(settings.getConfig());
      if (signature !== known) screens.clear();
      known = signature;
    });
  }, [screens, settings]);
  useEffect(() => onBlocklistChange(() => screens.clear()), [screens]);
  useEffect(() => registerExitReset('last screens of channels', () => screens.clear()), [screens]);

  const keepScreen = (address: string) => {
    if (deviceMs() - changedMs.current > MAX_DRAWING_MS) stage.current?.keepScreen(address);
  };
  return (
    <>
      <BeforeLeaving address={pathname} act={keepScreen} />
      <div
        ref={place}
        inert
        aria-hidden
        className="pointer-events-none absolute inset-0 z-2 flex bg-background contain-strict empty:hidden"
      />
    </>
  );
}

/**
 * Compares all settings, because many hide something: muted words, spam, images by strangers. Excludes the one that
 * stores the open channel.
 */
const signatureOf = (config: AppConfig): string => JSON.stringify({ ...config, lastChannelByServer: undefined });

interface BeforeLeavingProps {
  readonly address: string;
  readonly act: (address: string) => void;
}

/** Calls `act` just before the DOM is updated for a new address, whatever caused the change. */
class BeforeLeaving extends Component<BeforeLeavingProps> {
  override getSnapshotBeforeUpdate({ address }: BeforeLeavingProps): null {
    if (address !== this.props.address) this.props.act(address);
    return null;
  }

  /** Required by React for `getSnapshotBeforeUpdate`. */
  override componentDidUpdate(): void {}

  override render(): null {
    return null;
  }
}
