// What can be done about a person in a call: how loud they are here, and what moderators may order.
import { Copy, Ellipsis, Volume2, VolumeX } from 'lucide-react';
import { createContext, type ComponentType, type ReactNode, type SyntheticEvent, useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Slider } from '#src/shell/ui/inputs/slider.tsx';
import {
  ContextMenu,
  ContextMenuCheckboxItem,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuLabel,
  ContextMenuSeparator,
  ContextMenuSub,
  ContextMenuSubContent,
  ContextMenuSubTrigger,
  ContextMenuTrigger,
} from '#src/shell/ui/menus/context-menu.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { DROPDOWN_PARTS } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { ModerationActionsMenu } from '#src/chat/timeline/panels/moderation/moderation-menu-section.tsx';
import type { MenuParts, ModerationAction } from '#src/chat/timeline/panels/moderation/types.ts';
import { useUserModeration } from '#src/chat/timeline/panels/moderation/use-user-moderation.tsx';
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
  actionsFor: { id: 'voiceUserContextMenu.actionsFor', defaultMessage: 'Actions for {name}' },
});

/** The person's voice, or the sound of the screen that they share. */
export type VolumeTarget = 'user' | 'screenShare';

/** What moderators of the surrounding call can do to a person. */
export const VoiceMenuActionsContext = createContext<((pubkey: Pubkey) => readonly ModerationAction[]) | undefined>(
  undefined,
);

const NO_ACTIONS: readonly ModerationAction[] = [];

function useVoiceMenuActions(pubkey: Pubkey | undefined): readonly ModerationAction[] {
  const actionsFor = useContext(VoiceMenuActionsContext);
  return (pubkey && actionsFor?.(pubkey)) || NO_ACTIONS;
}

interface VoiceMenuParts extends MenuParts {
  readonly Label: ComponentType<{ readonly className?: string; readonly children?: ReactNode }>;
  readonly Separator: ComponentType;
}

const OF_BUTTON: VoiceMenuParts = {
  ...DROPDOWN_PARTS,
  Label: DropdownMenuLabel,
  Separator: DropdownMenuSeparator,
};
const OF_RIGHT_CLICK: VoiceMenuParts = {
  CheckboxItem: ContextMenuCheckboxItem,
  Item: ContextMenuItem,
  Label: ContextMenuLabel,
  Separator: ContextMenuSeparator,
  Sub: ContextMenuSub,
  SubContent: ContextMenuSubContent,
  SubTrigger: ContextMenuSubTrigger,
};

export interface VoiceUserProps {
  /** The bare identity of somebody whom no member claims. */
  readonly pubkey: string;
  readonly displayName: string;
  /** Not for one's own voice. */
  readonly showVolume?: boolean;
  /** Whether a member claims this connection. */
  readonly verified?: boolean;
  readonly volumeTarget?: VolumeTarget;
}

/** By right click, or a finger that stays still. */
export function VoiceUserContextMenu({ children, ...user }: VoiceUserProps & { readonly children: ReactNode }) {
  const { dialogs, items } = useVoiceUserMenu(user, OF_RIGHT_CLICK);
  return (
    <>
      <ContextMenu>
        <ContextMenuTrigger asChild onContextMenu={stop}>
          {children}
        </ContextMenuTrigger>
        <ContextMenuContent className="w-60">{items}</ContextMenuContent>
      </ContextMenu>
      {dialogs}
    </>
  );
}

export function VoiceUserActionsButton({ className, ...user }: VoiceUserProps & { readonly className?: string }) {
  const { formatMessage } = useAppIntl();
  const { dialogs, items } = useVoiceUserMenu(user, OF_BUTTON);
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton
            label={formatMessage(MESSAGES.actionsFor, { name: user.displayName })}
            className={className}
            onPointerDown={stop}
            onClick={stop}
            onContextMenu={stop}
          >
            <Ellipsis className="size-4" />
          </IconButton>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="w-60">
          {items}
        </DropdownMenuContent>
      </DropdownMenu>
      {dialogs}
    </>
  );
}

/** What lies around the person has a menu and a click of its own. */
const stop = (event: SyntheticEvent) => event.stopPropagation();

function useVoiceUserMenu(
  { displayName, pubkey, showVolume = true, verified = true, volumeTarget = 'user' }: VoiceUserProps,
  parts: VoiceMenuParts,
): { readonly items: ReactNode; readonly dialogs: ReactNode } {
  const { formatMessage } = useAppIntl();
  const member = verified ? (pubkey as Pubkey) : undefined;
  const ofCall = useVoiceMenuActions(member);
  const { actions, dialogs } = useUserModeration(member);
  const ofVoice = useUserVolume(pubkey);
  const ofScreen = useScreenShareVolume(pubkey);
  const isScreen = volumeTarget === 'screenShare';
  const [volume, setVolume] = isScreen ? ofScreen : ofVoice;
  const { CheckboxItem, Item, Label, Separator } = parts;
  const all = verified ? [...ofCall, ...actions] : [];

  const copyNpub = async () => {
    const npub = safeNpubEncode(pubkey);
    if (!npub) return;
    await copyText(npub).then(
      () => void toast({ title: formatMessage(MESSAGES.copiedNpub) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  };
  const items = (
    <>
      <Label className="flex items-center gap-2">
        <span className="min-w-0 flex-1 truncate">
          {isScreen ? (
            formatMessage(MESSAGES.screenShareOf, { name: displayName })
          ) : verified ? (
            <UserName pubkey={pubkey} name={displayName} />
          ) : (
            displayName
          )}
        </span>
        {showVolume && <span className="tabular-nums">{inPercent(volume)}</span>}
      </Label>
      {showVolume && (
        <>
          <div className="px-2 py-1" onKeyDown={keepArrows} role="presentation">
            <VoiceVolumeControl volume={volume} apply={setVolume} displayName={displayName} target={volumeTarget} />
          </div>
          <Separator />
          <CheckboxItem checked={volume === 0} onCheckedChange={() => setVolume(volume === 0 ? 1 : 0)}>
            {formatMessage(isScreen ? MESSAGES.muteScreenShare : MESSAGES.mute)}
          </CheckboxItem>
        </>
      )}
      <Item onSelect={() => void copyNpub()}>
        <Copy />
        {formatMessage(MESSAGES.copyNpub)}
      </Item>
      {all.length > 0 && <Separator />}
      <ModerationActionsMenu parts={parts} actions={all} />
    </>
  );
  return { items, dialogs };
}

/** They move the slider, and not through the menu. */
function keepArrows(event: { readonly key: string; stopPropagation(): void }): void {
  if (event.key !== 'Escape' && event.key !== 'Tab') event.stopPropagation();
}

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
