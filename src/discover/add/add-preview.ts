import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { fetchRelayInfo } from '#src/core/relay/relay-info.ts';
import type { GroupAddress } from '#src/chat/render/text/types.ts';
import type { InvitePreview } from '#src/community/admin/join/preview-invite.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import type { VelkInvite } from '#src/chat/render/text/links/velk-invite-link.ts';
import { fetchVelkJoinPolicy, type VelkJoinPolicy } from '#src/groups/model/velk-invites.ts';
import { plainName } from '#src/groups/model/plain-name.ts';
import type { AddTarget } from './detect-add-target.ts';

/** The card shows only two lines. */
const MAX_DESCRIPTION_CHARS = 500;

interface ServerWords {
  readonly name?: string | undefined;
  readonly description?: string | undefined;
}

/** What the user sees before deciding. */
export type AddPreview =
  | { readonly kind: 'group'; readonly group: GroupAddress }
  | ({
      readonly kind: 'workspace';
      readonly invite: VelkInvite;
      readonly policy: VelkJoinPolicy | undefined;
    } & ServerWords)
  | { readonly kind: 'community'; readonly invite: ParsedInviteLink; readonly preview: InvitePreview }
  | ({ readonly kind: 'relay'; readonly relay: RelayUrl } & ServerWords);

export async function loadAddPreview(
  target: AddTarget,
  previewInvite: (invite: ParsedInviteLink) => Promise<InvitePreview>,
  signal: AbortSignal,
): Promise<AddPreview> {
  switch (target.kind) {
    case 'group':
      return target;
    case 'community':
      return { ...target, preview: await previewInvite(target.invite) };
    case 'relay':
      return { ...target, ...(await wordsOf(target.relay, signal)) };
    case 'workspace': {
      const { origin, relayUrl } = target.invite;
      const [words, policy] = await Promise.all([
        wordsOf(relayUrl, signal),
        fetchVelkJoinPolicy(origin).catch(() => undefined), // A server that requires one will say so.
      ]);
      return { ...target, ...words, policy };
    }
  }
}

/** Many relays provide no information, but work anyway. */
async function wordsOf(relay: RelayUrl, signal: AbortSignal): Promise<ServerWords> {
  const { name, description } = await fetchRelayInfo(relay, signal).catch((): ServerWords => ({}));
  return { name: plainName(name ?? ''), description: description?.trim().slice(0, MAX_DESCRIPTION_CHARS) };
}
