// The key of the application form comes from the control root, and every ban changes that. The form goes along.
import { nowSeconds } from '#src/core/clock.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForms } from './apply-form.ts';
import { APPLY_TEXTS } from './apply-records.ts';
import { configuredApplyForm } from './configured-form.ts';
import { putUpSignpost } from './form-signpost.ts';
import type { ApplyForm, ApplyFormKey } from './types.ts';

/** The present one, then those that people may still write to. None for who doesn't belong to the staff. */
export const applyFormKeysOf = ({ controlRoot, formerControlRoots = [] }: Community): ApplyFormKey[] =>
  controlRoot ? [controlRoot, ...formerControlRoots.map(({ key }) => key)].map(deriveApplyFormKey) : [];

/** The relays of the form come first. */
export const applyRelays = (
  { relays }: Pick<Community, 'relays'>,
  form: Pick<ApplyForm, 'relays'> | undefined,
): readonly string[] => [...new Set([...(form?.relays ?? []), ...relays])];

/**
 * Publishes the form with the present key, unless it is there, and at all addresses that people have: there they apply until
 * the owner's account has said which form counts. The owner's device does so here. Whoever was sent away can sign at the old
 * addresses, and the next look of the staff puts them right.
 */
export async function moveApplyForm(pool: ReadingPool, community: Community, user: SignedInUser): Promise<void> {
  const keys = applyFormKeysOf(community);
  const [present, latestFormer] = keys;
  const isOwner = user.pubkey === community.owner;
  if (!present || (!latestFormer && !isOwner)) return;
  const authors = keys.map(({ pk }) => pk);
  const configured = isConfiguredCommunity(community.idHex) ? configuredApplyForm() : undefined;
  const forms = await fetchApplyForms(pool, authors, community.relays);
  const formOf = ({ pk }: ApplyFormKey) => forms.find(({ pubkey }) => pubkey === pk);
  const publish = async (form: ApplyForm, key: ApplyFormKey, relays: readonly string[], atSecs?: number) => {
    const event = await buildApplyFormEvent(form, key, formOf(key), atSecs);
    await publishToAnyRelay(pool, relays, event, translate(APPLY_TEXTS.sendFailed));
  };
  // That of the latest key, whatever is dated later: people who were sent away long ago can still sign with older ones.
  const source = keys.flatMap((key) => formOf(key) ?? [])[0]?.descriptor;
  // Others have moved it on, and this device has yet to hear of it.
  const isBehind = formOf(present)?.descriptor.movedTo !== undefined;
  if (!source || isBehind) return;
  const { movedTo: _, ...form } = { ...source, community: community.idHex };
  const relays = applyRelays(community, form);
  // As old as the key: a relay that is away may have what staff have changed since then.
  if (!formOf(present)) await publish(form, present, relays, keyedAtSecs(community));
  const moved: ApplyForm = { ...form, movedTo: present.pk };
  const former = keys.slice(1).map(async (key) => {
    const there = formOf(key)?.descriptor;
    // People look there, and whoever holds the key can have the form deleted.
    const isMissing = !there && (key === latestFormer || key.pk === configured?.pubkey);
    const isWrong = there && JSON.stringify(there) !== JSON.stringify(moved);
    if (isMissing || isWrong) await publish(moved, key, applyRelays(community, there ?? form));
  });
  await Promise.all(former);
  if (!isOwner) return;
  await putUpSignpost(pool, community, user, {
    forms: authors,
    // Whoever applies looks where the settings say.
    relays: [...new Set([...relays, ...(configured?.relays ?? [])])],
    failure: translate(APPLY_TEXTS.sendFailed),
  });
}

const keyedAtSecs = ({ heldRoots, rootEpoch }: Community): number =>
  heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? nowSeconds();
