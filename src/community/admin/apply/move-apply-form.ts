// Moves the application form when its key changes. The key is derived from the control root, which changes with every
// ban.
import { nowSeconds } from '#src/core/clock.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { publishToEachRelay } from '#src/core/publish/deliver-event.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForms } from './apply-form.ts';
import { APPLY_TEXTS } from './apply-records.ts';
import { configuredApplyForm } from './configured-form.ts';
import { putUpSignpost } from './form-signpost.ts';
import type { ApplyForm, ApplyFormKey } from './types.ts';

/** The current key, then the former ones to which people may still write. Empty for members who aren't staff. */
export const applyFormKeysOf = ({ controlRoot, formerControlRoots = [] }: Community): ApplyFormKey[] =>
  controlRoot ? [controlRoot, ...formerControlRoots.map(({ key }) => key)].map(deriveApplyFormKey) : [];

/** Starts with the form's own relays. */
export const applyRelays = (
  { relays }: Pick<Community, 'relays'>,
  form: Pick<ApplyForm, 'relays'> | undefined,
): readonly string[] => [...new Set([...(form?.relays ?? []), ...relays])];

/**
 * Publishes the form under the current key if it is missing. Also updates it at all former addresses, because people
 * use those until the owner's account has published the new one; if this is the owner's device, it does that here.
 * Former staff can still overwrite the old addresses, which staff devices correct at the next check.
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
    await publishToEachRelay(pool, relays, event, translate(APPLY_TEXTS.sendFailed));
  };
  // The form of the latest key, even if another has a later date: people who were removed long ago can still sign with
  // older keys.
  const source = keys.flatMap((key) => formOf(key) ?? [])[0]?.descriptor;
  // The form has already moved on, and this device hasn't received the new key yet.
  const isBehind = formOf(present)?.descriptor.movedTo !== undefined;
  if (!source || isBehind) return;
  const { movedTo: _, ...form } = { ...source, community: community.idHex };
  const relays = applyRelays(community, form);
  // Dated like the key, because an unreachable relay may have a newer version by staff.
  if (!formOf(present)) await publish(form, present, relays, keyedAtSecs(community));
  const moved: ApplyForm = { ...form, movedTo: present.pk };
  const former = keys.slice(1).map(async (key) => {
    const there = formOf(key)?.descriptor;
    // Applicants look for the form here, and anyone with the key can have it deleted.
    const isMissing = !there && (key === latestFormer || key.pk === configured?.pubkey);
    const isWrong = there && JSON.stringify(there) !== JSON.stringify(moved);
    if (isMissing || isWrong) await publish(moved, key, applyRelays(community, there ?? form));
  });
  await Promise.all(former);
  if (!isOwner) return;
  await putUpSignpost(pool, community, user, {
    forms: authors,
    // Applicants use the relays from the settings.
    relays: [...new Set([...relays, ...(configured?.relays ?? [])])],
    failure: translate(APPLY_TEXTS.sendFailed),
  });
}

const keyedAtSecs = ({ heldRoots, rootEpoch }: Community): number =>
  heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? nowSeconds();
