import { Hash, MessagesSquare, Volume2, type LucideIcon } from 'lucide-react';
import { type ChannelKind, channelKindOf } from '#src/core/contracts/channel-kinds.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';

export interface ChannelTraits {
  readonly icon: LucideIcon;
  readonly label: MessageDescriptor;
  readonly hasCalls: boolean;
}

/** How the kinds of channels differ. */
export const CHANNEL_TRAITS: Readonly<Record<ChannelKind, ChannelTraits>> = {
  chat: { icon: Hash, label: { id: 'newChannelDialog.viewText', defaultMessage: 'Text' }, hasCalls: true },
  voice: { icon: Volume2, label: { id: 'newChannelDialog.viewVoice', defaultMessage: 'Voice' }, hasCalls: true },
  forum: {
    icon: MessagesSquare,
    label: { id: 'newChannelDialog.viewForum', defaultMessage: 'Forum' },
    hasCalls: false,
  },
};

/** Private channels have no kind until their control entry arrives, and count as a chat until then. */
export const hasCalls = ({ view }: { readonly view?: ChannelKind }): boolean =>
  CHANNEL_TRAITS[channelKindOf(view)].hasCalls;
