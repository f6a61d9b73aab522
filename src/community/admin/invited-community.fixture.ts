// For tests: a community on relays, with an invite link to it.
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import {
  buildBanListEdition,
  buildChannelEdition,
  buildSignalEdition,
} from '#src/community/protocol/editions/kind-editions.ts';
import { ROOT_SIGNAL, rootVoucherOf } from '#src/community/protocol/fold/root-voucher.ts';
import { buildInviteBundleEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { buildInviteLink, parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newInviteToken, newLinkKeyPair } from '#src/community/protocol/invites/invite-secrets.ts';
import type { InviteBundle, ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community, StreamRumor } from '#src/community/protocol/types.ts';
import { type FixtureMember, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';

/**
 * Holds the owner, the community and the secrets of one invite link, and builds matching events
 * from them. The methods only return events; the test decides which relays get them, and so what a
 * newcomer can find.
 */
export class InvitedCommunity {
  readonly owner: FixtureMember;
  readonly ownerSigner: SecretKeySigner;
  readonly community: Community;
  /**
   * The key pair and the token are created once per instance, because `invite` and `bundleEvent`
   * must use the same ones for the link to open the bundle.
   */
  readonly link = newLinkKeyPair();
  readonly token = newInviteToken();
  readonly bundle: InviteBundle;

  constructor(relays: readonly string[], owner = newMember()) {
    this.owner = owner;
    this.ownerSigner = new SecretKeySigner(owner.sk);
    this.community = freshCommunity('Harbour', this.owner.pubkey, relays).community;
    // Takes `control_root` out of the join material, so the bundle doesn't contain it.
    const { control_root: _, ...material } = joinMaterialFromCommunity(this.community, { relays });
    this.bundle = { ...material, channels: [], creator_npub: this.owner.pubkey, label: 'Quay' };
  }

  /** An invite link that names these relays. */
  invite(bootstrapRelays: readonly string[]): ParsedInviteLink {
    // Builds the URL and parses it again, so tests get what a newcomer's device would read from
    // the link. These relays may differ from those in the bundle.
    return parseInviteLink(buildInviteLink('https://ostrel.example', this.link.pk, this.token, bootstrapRelays))!;
  }

  /**
   * `change` overrides single fields of the bundle. Each call signs with the same link key, and
   * calls within one second get equal timestamps.
   */
  bundleEvent(change: Partial<InviteBundle> = {}): Promise<NostrEvent> {
    return buildInviteBundleEvent({ ...this.bundle, ...change }, this.token, this.link.sk, nowSeconds());
  }

  /** Every community has control entries. These contain the ban list. */
  banList(...banned: readonly Pubkey[]): Promise<NostrEvent> {
    // Without arguments, the list is empty.
    return this.#wrap(buildBanListEdition(this.community.id, banned, this.#fields()));
  }

  /** Tells newcomers that these keys are the community's. `place`: the community to which it was copied. */
  voucher(community = this.community, place = community): Promise<NostrEvent> {
    // The content and the ID come from `community`, but the write key from `place`. If they
    // differ, one community's voucher ends up in the other's control entries.
    const content = rootVoucherOf(community);
    return this.#wrap(buildSignalEdition(community.id, ROOT_SIGNAL, content, this.#fields()), place);
  }

  /** `community`: the same community under a later root. */
  newChannel(name: string, community = this.community): Promise<NostrEvent> {
    // The channel ID is random, so two calls with one name make two channels.
    return this.#wrap(buildChannelEdition(randomKey32(), { name, private: false }, this.#fields()), community);
  }

  /**
   * The version is always 1, so a second ban list doesn't count up from the first.
   */
  #fields() {
    return { version: 1, actorPubkey: this.owner.pubkey, createdAtSecs: nowSeconds() };
  }

  /**
   * The owner signs every edition, whichever community's write key wraps it.
   */
  #wrap(edition: StreamRumor, community = this.community): Promise<NostrEvent> {
    return wrapControlEdition(edition, controlWriteKey(community), this.ownerSigner);
  }
}
