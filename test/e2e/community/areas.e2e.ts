// Areas: staff define them, members say which they like and know, and newcomers are asked.
import { readFile } from 'node:fs/promises';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { expect, inject, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { newcomerAskedKey } from '#src/core/names/storage-keys.ts';
import { APP_DATA, appDataLabel, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { APP_DATA_KIND } from '#src/community/protocol/kinds.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { isNewcomer } from '#src/community/settings/areas/newcomers/asked-newcomers.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { memberNamed, type MemberName } from '../../network/seed-members.ts';
import { openMemberPages, PHONE } from '../support/member-pages.ts';
import { publish } from '../support/publish.ts';
import { dialogsClosed, mainChat, pageFaults, signIn } from '../support/steps.ts';

const { arrive, openPage, relayUrl } = openMemberPages({ inOwnCommunity: true });

/**
 * Replaces the last segment of the chat's address: a path ending in /x/chat becomes /x/settings.
 */
const pane = (name: 'settings' | 'profile') => mainChat().replace(/[^/]+$/, name);

/**
 * Marks a member as already asked. By the day on which the network was started, some seeded members count as newcomers
 * too.
 */
const isOld = (page: Page, name: MemberName) =>
  page.evaluate((key) => localStorage.setItem(key, '1'), newcomerAskedKey(memberNamed(name).pubkey, communityId()));
const communityId = () => inject('network').communityId;

/** Writes a confirmation such as only members who may manage roles can give. */
async function confirm(areaId: string, subject: Pubkey): Promise<void> {
  // The confirmation is signed with the owner's key and published directly, without using the UI.
  const owner = memberNamed('owner');
  const community = seededCommunity([relayUrl()]);
  // The d tag repeats the area and the subject from the content, so each pair has an identifier of
  // its own. Both places must agree.
  const rumor = buildStreamRumor({
    kind: APP_DATA_KIND,
    content: JSON.stringify({ op: 'set', rel: 'verified', areaId, subject }),
    tags: [['d', `${appDataLabel(APP_DATA.facets, community.idHex)}:verified:${areaId}:${subject}`]],
    pubkey: owner.pubkey,
    ms: nowMs(),
  });
  // The key belongs to the same stream as the label in the d tag. Both are derived from
  // APP_DATA.facets and must be changed together.
  const streamKey = currentAppDataStreamKey(community, APP_DATA.facets);
  await publish(relayUrl(), await wrapGuestbookRumor(rumor, streamKey, new SecretKeySigner(owner.secretKey)));
}

/**
 * Describes only what the tests read from the exported file. The areas are keyed by their id.
 */
interface ContentFile {
  readonly areas: { readonly areas: Record<string, { readonly names: { readonly en: string } }> };
}

/** Creates a category with a pasted list, and exports everything to a file. */
async function writeAreas(page: Page): Promise<ContentFile> {
  await page.goto(pane('settings'));
  await page.getByRole('button', { name: 'Areas' }).click();
  await page.getByRole('button', { name: 'Category', exact: true }).click();
  await page.getByRole('button', { name: 'Add category' }).click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Crafts');
  await page.getByRole('button', { name: 'Add language' }).click();
  await page.getByRole('menuitem', { name: 'Deutsch' }).click();
  // The locator is the same as for 'Crafts', but after the language was added it reaches the field
  // for the German name.
  await page.getByRole('textbox', { name: 'Name' }).fill('Handwerk');
  await page.getByRole('switch', { name: 'Expertise star' }).click();
  // The page has other fields called 'Name' and other buttons called 'Add', so these are looked up
  // within the group.
  const states = page.getByRole('group', { name: 'States' });
  await states.getByRole('button', { name: 'Add' }).click();
  await states.getByRole('textbox', { name: 'Name' }).fill('Curious');
  // The blank line and the spaces around 'Iron' are deliberate. They must not end up in the names:
  // idOf in the first test compares the whole name, so '  Iron ' wouldn't be found.
  await page.getByRole('textbox', { name: 'One item per line' }).fill('Wood\n\n  Iron \nGlass');
  await page.getByRole('button', { name: 'Add', exact: true }).last().click();
  await page.getByRole('listitem', { name: 'Iron' }).getByRole('button', { name: 'Edit' }).click();
  const dialog = page.getByRole('dialog', { name: 'Iron' });
  await dialog.getByRole('textbox', { name: 'Description' }).fill('Forging, welding, and whatever glows.');
  await dialog.getByRole('button', { name: 'Done' }).click();
  expect(await pageFaults(page)).toEqual([]);
  // Saved before the export, so the other devices can receive the same areas that the file
  // contains.
  await page.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Saved').waitFor();
  // Starts listening before the click, since the file may be ready at once.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: 'Export' }).click(),
  ]);
  return JSON.parse(await readFile(await download.path(), 'utf8')) as ContentFile;
}

test('profiles show the areas that staff defined, members selected and staff confirmed', async () => {
  const [owner, lin] = await Promise.all([arrive('owner'), arrive('lin', PHONE)]);
  // Has to follow arrive, because localStorage belongs to the opened page's origin, and to precede
  // the next navigation, which could bring up the question for newcomers.
  await Promise.all([isOld(owner, 'owner'), isOld(lin, 'lin')]);
  const file = await writeAreas(owner);
  // Ids are generated when the areas are added, so they are looked up by the English name. An
  // unknown name throws.
  const idOf = (name: string) => Object.entries(file.areas.areas).find(([, { names }]) => names.en === name)![0];
  // Clay is a copy of Iron under a new id of 32 digits. It keeps Iron's other properties, so it
  // belongs to the same category.
  const more = { ['7'.repeat(32)]: { ...file.areas.areas[idOf('Iron')], names: { en: 'Clay' } } };
  // The spreads copy each level and leave everything else in the file as it was exported; Clay is
  // the only addition.
  const changed = { ...file, areas: { ...file.areas, areas: { ...file.areas.areas, ...more } } };
  const buffer = Buffer.from(JSON.stringify(changed));
  // The file is handed over from memory to the input itself, so no file chooser has to be opened.
  await owner.locator('input[type=file]').setInputFiles({ name: 'a.json', mimeType: 'application/json', buffer });
  await owner.getByRole('listitem', { name: 'Clay' }).waitFor();
  await owner.getByRole('button', { name: 'Save' }).click();
  // The button disappears when there is nothing left to save. Only then can Lin's page be expected
  // to find Clay.
  await owner.getByRole('button', { name: 'Save' }).waitFor({ state: 'detached' });

  await lin.goto(pane('profile'));
  await lin.getByRole('button', { name: 'Clay' }).tap();
  // Two kinds of answers are given: Clay is also marked as known, while Glass is merely selected.
  await lin.getByRole('button', { name: 'I know this' }).tap();
  await lin.getByRole('button', { name: 'Glass' }).tap();
  expect(await pageFaults(lin)).toEqual([]);
  // Lin hasn't selected Iron. The profile must show it nevertheless, because of the confirmation
  // alone.
  await confirm(idOf('Iron'), memberNamed('lin').pubkey);

  await owner.goto(mainChat());
  // Must be exact, since 'Lin' could also be a part of another button's name. The last match is
  // the most recent message in the list.
  await owner.getByRole('article').getByRole('button', { name: 'Lin', exact: true }).last().click();
  const card = owner.getByRole('dialog', { name: 'Profile' });
  await card.getByText('Glass').waitFor();
  await card.getByText('Clay').waitFor();
  await card.getByRole('img', { name: 'Confirmed' }).waitFor();
  await card.getByRole('button', { name: 'View profile', exact: true }).click();
  // The card is a dialog too, so the full profile is told apart by a text that it contains.
  const profile = owner.getByRole('dialog').filter({ hasText: 'Learning to solder' });
  await profile.getByRole('group', { name: 'Crafts' }).first().getByText('Iron').waitFor();
});

test('areas added on two devices at the same time are all kept', async () => {
  const [desk, phone] = await Promise.all([arrive('owner'), arrive('owner', PHONE)]);
  await Promise.all([desk, phone].map((page) => isOld(page, 'owner')));
  await writeAreas(desk);
  await phone.goto(pane('settings'));
  await phone.getByRole('button', { name: 'Areas' }).tap();
  // The phone must have received the saved areas before it edits them. Both devices then start
  // from the same state.
  await phone.getByRole('listitem', { name: 'Glass' }).waitFor();
  const addAndSave = async (page: Page, name: string) => {
    await page.getByRole('textbox', { name: 'One item per line' }).fill(name);
    await page.getByRole('button', { name: 'Add', exact: true }).last().click();
    await page.getByRole('button', { name: 'Save' }).click();
    // Waits for the end of saving, so both changes have been made when Promise.all resolves.
    await page.getByRole('button', { name: 'Save' }).waitFor({ state: 'detached' });
  };
  // Both devices save without waiting for each other. If one save replaced the whole list, the
  // other device's area would be lost.
  await Promise.all([addAndSave(desk, 'Clay'), addAndSave(phone, 'Wool')]);
  for (const page of [desk, phone]) {
    // Each device must show the area from before, its own and the other's.
    for (const name of ['Glass', 'Clay', 'Wool']) await page.getByRole('listitem', { name }).waitFor();
  }
});

// Evaluated while the tests are collected. If somebody who joins now wouldn't count as a newcomer,
// no question would appear, and the test is skipped.
test.runIf(isNewcomer(Date.now()))(
  'newcomers are asked about their areas once, and can skip the question',
  async () => {
    const owner = await arrive('owner');
    // Otherwise the question could cover the settings while the owner writes the areas.
    await isOld(owner, 'owner');
    await writeAreas(owner);
    const newcomer = await openPage(PHONE);
    await signIn(newcomer, nsecEncode(generateSecretKey()));
    const question = newcomer.getByRole('dialog', { name: 'Crafts' });
    // An area is selected before skipping, so the question is tried with an answer already given.
    await question.getByRole('button', { name: 'Glass' }).tap();
    expect(await pageFaults(newcomer)).toEqual([]);
    await question.getByRole('button', { name: 'Skip' }).tap();
    await question.waitFor({ state: 'detached' });
    await dialogsClosed(newcomer);
    await newcomer.reload();
    // The profile asks the same question, so once it is shown, everything that the question depends on has loaded.
    await newcomer.getByRole('button', { name: 'Back to channels' }).tap();
    await newcomer.getByRole('link', { name: 'Profile' }).tap();
    await newcomer.getByRole('button', { name: 'Glass' }).waitFor();
    await newcomer.getByRole('button', { name: 'Back to channels' }).tap();
    await newcomer.getByRole('link', { name: 'Chat' }).last().tap();
    // Writing a message takes the newcomer back to the place where the question was asked, and
    // needs a composer that no dialog covers.
    await newcomer.getByRole('textbox', { name: 'Message #Chat' }).fill('Hello from the new one');
    await newcomer.getByRole('button', { name: 'Send message' }).tap();
    await newcomer.getByRole('article').filter({ hasText: 'Hello from the new one' }).waitFor();
    // The locator searches the page as it is now, after the reload. The count doesn't wait, which
    // is why the steps above first make sure that everything has loaded.
    expect(await question.count()).toBe(0);
  },
);
