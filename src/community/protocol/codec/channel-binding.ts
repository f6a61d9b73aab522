import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Epoch } from '../types.ts';
import { StreamError } from './stream-error.ts';

/** Every rumor in a channel names the channel and its epoch, so that it can't be replayed in another one. */
export const channelBindingTags = (channelIdHex: ChannelId, epoch: Epoch): string[][] => [
  ['channel', channelIdHex],
  ['epoch', String(epoch)],
];

export function checkChannelBinding(
  rumor: { readonly tags: readonly (readonly string[])[] },
  channelIdHex: ChannelId,
  epoch: Epoch,
): void {
  for (const [name = '', value] of channelBindingTags(channelIdHex, epoch)) {
    const bindings = rumor.tags.filter((tag) => tag[0] === name);
    if (bindings.length > 1) throw new StreamError('binding-mismatch', `duplicate binding tag: ${name}`);
    if (bindings[0]?.[1] !== value) throw new StreamError('binding-mismatch', `${name}-binding mismatch (splice)`);
  }
}
