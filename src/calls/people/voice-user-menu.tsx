// The menu for a person in a call: their volume and moderation actions.
import { Copy, Ellipsis, Volume2, VolumeX } from 'lucide-react';
import { createContext, type MouseEvent, type ReactNode, type SyntheticEvent, useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Slider } from '#src/shell/ui/inputs/slider.tsx';
import { menuLabelClass, menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { PopoverAtPoint } from '#src/shell/ui/overlays/popover-at-point.tsx';
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import { useUserModeration } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
import { MenuSection } from '../audio/menu/menu-section.tsx';
import { MenuSwitch } from '../audio/menu/menu-switch.tsx';
import { useScreenShareVolume, useUserVolume } from './use-volumes.ts';

const MESSAGES = messageDescriptorMap({
  screenShareOf: { id: 'voiceUserContextMenu.screenShareOf', defaultMessage: "{name}'s screen share" },
  mute: { id: 'voiceUserContextMenu.mute', defaultMessage: 'Mute' },
  muteScreenShare: { id: 'voiceUserContextMenu.muteScreenShare', defaultMessage: 'Mute screen share' },
  copyNpub: { id: 'voiceUserContextMenu.copyNpub', defaultMessage: 'Copy profile ID' },
  copiedNpub: { id: 'voiceUserContextMenu.copiedNpub', defaultMessage: 'Copied profile ID' },
  copyFailed: { id: 'voiceUserContextMenu.copyFailed', defaultMessage: 'Copy failed' },
  toggleMute: {
    id: 'voiceUserContextMenu.toggleMute',
    defaultMessage:
      '{muted, select, true {Unmute} other {Mute}} {target, select, screenShare {screen share} other {user}}',
  },
  volume: { id: 'voiceUserContextMenu.volume', defaultMessage: 'Volume for {name}' },
  screenShareVolume: {
    id: 'voiceUserContextMenu.screenShareVolume',
    defaultMessage: 'Screen share volume for {name}',
  },
  moderation: { id: 'moderationMenuSection.moderation', defaultMessage: 'Moderation' },
  actionsFor: { id: 'voiceUserContextMenu.actionsFor', defaultMessage: 'Actions for {name}' },
});

/** The person's voice, or the sound of their shared screen. */
export type VolumeTarget = 'user' | 'screenShare';

/** The moderation actions in the current call. */
export const VoiceMenuActionsContext = createContext<((pubkey: Pubkey) => readonly ModerationAction[]) | undefined>(
  undefined,
);

const NO_ACTIONS: readonly ModerationAction[] = [];

function useVoiceMenuActions(pubkey: Pubkey | undefined): readonly ModerationAction[] {
  const actionsFor = useContext(VoiceMenuActionsContext);
  return (pubkey && actionsFor?.(pubkey)) || NO_ACTIONS;
}

export interface VoiceUserProps {
  /** Only the media identity if no member claims this connection. */
  readonly pubkey: string;
  readonly displayName: string;
  /** False for the user's own voice. */
  readonly showVolume?: boolean;
  /** Whether a member claims this connection. */
  readonly verified?: boolean;
  readonly volumeTarget?: VolumeTarget;
}

/** Opens on right click or long press. */
export function VoiceUserContextMenu({ children, ...user }: VoiceUserProps & { readonly children: ReactNode }) {
  const { open, point, setOpen, onContextMenu } = useContextMenuState();
  const { content, dialogs } = useVoiceUserMenu(user);
  const onAsked = (event: MouseEvent) => {
    event.stopPropagation();
    onContextMenu(event);
  };
  return (
    <>
      <div role="presentation" data-held-menu="" className="contents" onContextMenu={onAsked}>
        {children}
      </div>
      {open && point && <PopoverAtPoint modal point={point} onClose={() => setOpen(false)} {...content} />}
      {dialogs}
    </>
  );
}

export function VoiceUserActionsButton({ className, ...user }: VoiceUserProps & { readonly className?: string }) {
  const { content, dialogs } = useVoiceUserMenu(user);
  return (
    <>
      <Popover modal>
        <PopoverTrigger asChild>
          <IconButton
            label={content['aria-label']}
            className={className}
            onPointerDown={stop}
            onClick={stop}
            onContextMenu={stop}
          >
            <Ellipsis className="size-4" />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent align="end" {...content} />
      </Popover>
      {dialogs}
    </>
  );
}

/** Surrounding elements have their own menu and click handler. */
const stop = (event: SyntheticEvent) => event.stopPropagation();

/** A dialog and no menu, since a menu can't hold a slider. */
function useVoiceUserMenu({
  displayName,
  pubkey,
  showVolume = true,
  verified = true,
  volumeTarget = 'user',
}: VoiceUserProps) {
  const { formatMessage } = useAppIntl();
  const member = verified ? (pubkey as Pubkey) : undefined;
  const ofCall = useVoiceMenuActions(member);
  const { actions, dialogs } = useUserModeration(member);
  const ofVoice = useUserVolume(pubkey);
  const ofScreen = useScreenShareVolume(pubkey);
  const isScreen = volumeTarget === 'screenShare';
  const [volume, setVolume] = isScreen ? ofScreen : ofVoice;
  const all = verified ? [...ofCall, ...actions] : [];

  const copyNpub = async () => {
    const npub = safeNpubEncode(pubkey);
    if (!npub) return;
    await copyText(npub).then(
      () => void toast({ title: formatMessage(MESSAGES.copiedNpub) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  };
  const children = (
    <>
      <div className="pb-1">
        <p className={menuLabelClass(false, 'flex items-center gap-2')}>
          <span className="min-w-0 flex-1 truncate">
            {isScreen ? (
              formatMessage(MESSAGES.screenShareOf, { name: displayName })
            ) : verified ? (
              <UserName pubkey={pubkey} name={displayName} />
            ) : (
              displayName
            )}
          </span>
          {showVolume && <span className="num">{inPercent(volume)}</span>}
        </p>
        {showVolume && (
          <>
            <div className="px-2 py-1">
              <VoiceVolumeControl volume={volume} apply={setVolume} displayName={displayName} target={volumeTarget} />
            </div>
            <MenuSwitch
              label={formatMessage(isScreen ? MESSAGES.muteScreenShare : MESSAGES.mute)}
              checked={volume === 0}
              onCheckedChange={(isMuted) => setVolume(isMuted ? 0 : 1)}
            />
          </>
        )}
        <PopoverClose className={ROW} onClick={() => void copyNpub()}>
          <Copy aria-hidden />
          {formatMessage(MESSAGES.copyNpub)}
        </PopoverClose>
      </div>
      {all.length > 0 && (
        <MenuSection label={formatMessage(MESSAGES.moderation)}>
          {all.map(({ id, label, icon: Icon, destructive, disabled, onSelect }) => (
            <PopoverClose
              key={id}
              disabled={disabled}
              className={menuRowClass({ destructive }, 'hover:bg-wash-2 disabled:opacity-50')}
              onClick={onSelect}
            >
              {Icon && <Icon />}
              {label}
            </PopoverClose>
          ))}
        </MenuSection>
      )}
    </>
  );
  const content = {
    'aria-label': formatMessage(MESSAGES.actionsFor, { name: displayName }),
    className: 'w-60 divide-y divide-line',
    onContextMenu: stop,
    children,
  };
  return { content, dialogs };
}

const ROW = menuRowClass({}, 'hover:bg-wash-2');

const inPercent = (volume: number): string => `${Math.round(volume * 100)}%`;

export interface VoiceVolumeControlProps {
  readonly volume: number;
  readonly apply: (volume: number) => void;
  readonly displayName: string;
  readonly target?: VolumeTarget;
}

export function VoiceVolumeControl({ apply, displayName, target = 'user', volume }: VoiceVolumeControlProps) {
  const { formatMessage } = useAppIntl();
  const isMuted = volume === 0;
  return (
    <span className="flex items-center gap-2">
      <IconButton
        label={formatMessage(MESSAGES.toggleMute, { muted: String(isMuted), target })}
        // Its icon stands below the name.
        className="-ms-2 touch:-ms-3.5"
        onClick={() => apply(isMuted ? 1 : 0)}
      >
        {isMuted ? <VolumeX className="size-4" /> : <Volume2 className="size-4" />}
      </IconButton>
      <Slider
        aria-label={formatMessage(target === 'screenShare' ? MESSAGES.screenShareVolume : MESSAGES.volume, {
          name: displayName,
        })}
        aria-valuetext={inPercent(volume)}
        value={volume}
        max={2}
        step={0.05}
        onValueChange={apply}
        className="min-w-0 flex-1"
      />
    </span>
  );
}
