// The key of the application form comes from the control root, and every ban changes that. The form goes along.
import { nowSeconds } from '#src/core/clock.ts';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { buildApplyFormEvent, deriveApplyFormKey, fetchApplyForms } from './apply-form.ts';
import { APPLY_TEXTS } from './apply-records.ts';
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
 * Publishes the form with the present key, unless it is there. All addresses that people have lead there from now on, also
 * those that somebody who was sent away has turned elsewhere.
 */
export async function moveApplyForm(pool: ReadingPool, community: Community): Promise<void> {
  const [present, ...former] = applyFormKeysOf(community);
  if (!present || former.length === 0) return;
  const authors = [present, ...former].map(({ pk }) => pk);
  const forms = await fetchApplyForms(pool, authors, community.relays);
  const formOf = ({ pk }: ApplyFormKey) => forms.find(({ pubkey }) => pubkey === pk);
  const publish = async (form: ApplyForm, key: ApplyFormKey, relays: readonly string[], atSecs?: number) => {
    const event = await buildApplyFormEvent(form, key, formOf(key), atSecs);
    await publishToAnyRelay(pool, relays, event, translate(APPLY_TEXTS.sendFailed));
  };
  const left = former.flatMap((key) => {
    const { descriptor } = formOf(key) ?? {};
    return descriptor && descriptor.movedTo !== present.pk ? [{ descriptor, key }] : [];
  });
  // That of the latest key, whatever is dated later: people who were sent away long ago can still sign with older ones.
  const [latest] = left;
  if (!latest) return;
  const { movedTo: _, ...form } = formOf(present)?.descriptor ?? { ...latest.descriptor, community: community.idHex };
  // As old as the key: a relay that is away may have what staff have changed since then.
  if (!formOf(present)) await publish(form, present, applyRelays(community, form), keyedAtSecs(community));
  const moved = { ...form, movedTo: present.pk };
  await Promise.all(left.map(({ descriptor, key }) => publish(moved, key, applyRelays(community, descriptor))));
}

const keyedAtSecs = ({ heldRoots, rootEpoch }: Community): number =>
  heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? nowSeconds();
