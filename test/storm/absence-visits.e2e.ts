// For a week, a member opens the page once a day for less than a minute, with a clock that is an hour off. In the end, the
// device must have the same as one whose page was open all the time. Only runs with `npm run storm -- absence`.
import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserContext, Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '#src/community/protocol/kinds.ts';
import { editionBindingKey } from '#src/community/protocol/keys/entity-ids.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { dmStoreTenant } from '#src/core/names/databases.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { Person } from '#src/dm/person.fixture.ts';
import { openBrowser } from '../e2e/support/open-browser.ts';
import { startOwnRelays } from '../e2e/support/own-relays.ts';
import { member } from '../e2e/support/steps.ts';
import { storedEvents } from '../e2e/support/stored-events.ts';
import { writeMessages } from '../e2e/support/written-messages.ts';
import { seededCommunity } from '../network/seed-community.ts';
import { fixedBytes, memberNamed, type MemberName } from '../network/seed-members.ts';
import { log } from './compare-devices.ts';
import { StormDevice } from './storm-device.ts';

const DAYS = 7;
/**
 * Also the last day with new channels and newcomers, so the number of channels grows 1, 2, 3 and
 * then stays at 3.
 */
const KEYS_CHANGE_ON = 3;
const DAY_MS = 86_400_000;
/**
 * Real time: only `Date.now` is faked in this process, so each `sleep` takes this long.
 */
const VISIT_MS = 40_000;
/** Ahead, or with an even seed behind. */
const CLOCK_ERROR_MS = (Number(process.env.STORM_SEED) % 2 === 0 ? -1 : 1) * 3_600_000;
const VISITOR = 'ines';
const RESIDENT = 'yuki';
const FOLLOW_LIST_KIND = 3;

// Skipped without a seed. With one, its parity decides whether the visitor's clock is ahead or
// behind.
test.runIf(process.env.STORM_SEED)(
  'a week of short visits ends with the same messages, members, keys and lists as one long visit',
  { timeout: 3_600_000, retry: 0 },
  async () => {
    const browser = await openBrowser();
    const network = await startOwnRelays();
    const [open, late] = network.relays;
    late.script({ asksAfterMs: 800 });
    // Shared state: the faked clock, the texts of notes and the follow lists all read it. The loop
    // below must therefore assign this variable and not declare its own.
    let day = 0;
    // The relays run in this process.
    const realNow = Date.now.bind(Date);
    // `realNow` was taken before, because the fake would otherwise call itself. It covers the
    // relays and the events signed here. Pages have clocks of their own, which `setClock` moves.
    vi.spyOn(Date, 'now').mockImplementation(() => realNow() + day * DAY_MS);
    // The route is in place before the device arrives, so that its requests for the time are
    // answered from the faked clock.
    const arrive = async (name: MemberName) => {
      const context = await network.openDevice(browser);
      await serveTime(context);
      return StormDevice.arrive(name, member(name).nsec, context);
    };
    try {
      const community = seededCommunity(network.relays.map(({ url }) => url));
      const newcomers: string[] = [];
      // In the order in which the notes are handed out, which the last check expects on the page.
      // `noteText` must therefore be called in the order of writing: on day 1 alice, owner,
      // visitor.
      const written: string[] = [];
      const noteText = (by: string) => {
        written.push(`Storm ${day} by ${by}`);
        return written.at(-1)!;
      };
      /** Each relay gets something that the other lacks. Only staff can read channels on the one that asks for logins. */
      const writeToCommunity = async () => {
        const { pubkey, sk } = newMember();
        newcomers.push(pubkey);
        const join = buildJoinRumor(pubkey, Date.now());
        late.add(await wrapGuestbookRumor(join, currentGuestbookStreamKey(community), new SecretKeySigner(sk)));
        open.add(await newChannel(community, `Pier ${day}`));
        late.add(...(await writeMessages('chat', [{ text: noteText('alice'), ms: Date.now() }], 'alice')));
      };
      // Runs for visitor and resident alike, so that their private messages and follow lists can
      // be compared. The followed key is the day's digit 64 times, such as 222… on day 2. This
      // only has the length of a key while `DAYS` is below 10.
      const writeToAccount = async (name: MemberName) => {
        const [alice, reader] = [personNamed('alice'), personNamed(name)];
        late.add(await alice.dm(reader, alice.rumor([reader], { content: `Storm ${day} in private` })));
        late.add(followList(name, [`${day}`.repeat(64)]));
      };

      const [owner, resident] = await Promise.all([arrive('owner'), arrive(RESIDENT)]);
      const visitor = await arrive(VISITOR);
      await sleep(VISIT_MS);
      for (day = 1; day <= DAYS; day++) {
        // Leaves before anything of the new day is written, so the visitor has to catch up on it
        // in `comeBack`.
        await visitor.leave();
        await Promise.all([owner, resident].map((device) => device.setClock(day * DAY_MS)));
        // The offset counts from the start, not from the day before. On day 2 with an odd seed it
        // is 172,800,000 + 3,600,000 ms.
        await visitor.setClock(day * DAY_MS + CLOCK_ERROR_MS);
        await Promise.all(([VISITOR, RESIDENT] as const).map(writeToAccount));
        if (day <= KEYS_CHANGE_ON) await writeToCommunity();
        if (day === KEYS_CHANGE_ON) {
          // Gives the owner's device time to receive the newcomers and channels of this day. The
          // change of keys writes the list of members, and someone whom the device doesn't know
          // yet could be missing from it.
          await sleep(VISIT_MS);
          await changeKeys(owner.page);
        }
        await owner.write(noteText('owner'));
        await visitor.comeBack();
        await visitor.write(noteText('visitor'));
        await sleep(VISIT_MS);
        // The resident's page was open all the time, so its data is what the visitor should have.
        const [expected, found] = [await holdings(resident, RESIDENT), await holdings(visitor, VISITOR)];
        log(`day ${day}`, found);
        expect(found).toEqual(expected);
        // One channel a day until the keys change: 2 on day 2, but still 3 on day 7.
        expect(found.channels).toHaveLength(Math.min(day, KEYS_CHANGE_ON));
        expect(found.privateMessages).toHaveLength(day);
        // Only a change of keys writes a list of members.
        expect(found.members).toEqual(expect.arrayContaining(day < KEYS_CHANGE_ON ? [] : newcomers));
      }
      // Compares the messages, which `holdings` leaves out. There are 17: three by alice, and
      // seven each by owner and visitor. Those of the first days were written before the keys
      // changed.
      for (const device of [resident, visitor]) expect(await device.shown(written[0]!)).toEqual(written);
    } finally {
      // Also runs after a failure, so that the faked clock doesn't outlive the test.
      vi.restoreAllMocks();
      await browser.close();
      await network.close();
    }
  },
);

/** Pages get relay time from their server. */
const serveTime = (context: BrowserContext): Promise<unknown> =>
  context.route(
    ({ searchParams }) => searchParams.has('clock'),
    (route) => route.fulfill({ headers: { date: new Date(Date.now()).toUTCString() } }),
  );

const personNamed = (name: MemberName) => new Person([], memberNamed(name).secretKey);

/** As another device of the account would write it. */
const followList = (name: MemberName, followed: readonly string[]): NostrEvent =>
  memberNamed(name).sign({
    kind: FOLLOW_LIST_KIND,
    content: '',
    tags: followed.map((pubkey) => ['p', pubkey]),
    created_at: Math.floor(Date.now() / 1_000),
  });

/**
 * The id comes from the name alone, so each day needs a new name. `holdings` finds channels by the
 * pattern "Pier" and one digit, which the name must match.
 */
function newChannel(community: Community, name: string): Promise<NostrEvent> {
  const { pubkey, secretKey } = memberNamed('owner');
  const fields = {
    actorPubkey: pubkey,
    binding: editionBindingKey(community.id),
    version: 1,
    createdAtSecs: Math.floor(Date.now() / 1_000),
  };
  const edition = buildChannelEdition(fixedBytes(name), { name, private: false }, fields);
  return wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(secretKey));
}

async function changeKeys(page: Page): Promise<void> {
  await page.getByRole('button', { name: /Community menu/ }).click();
  await page.getByRole('button', { name: 'Change community keys' }).click();
  const dialog = page.getByRole('dialog', { name: /keys/ });
  await dialog.getByRole('button', { name: 'Change keys' }).click();
  // Returns only when the dialog is gone, so the owner's next note isn't written while it is open.
  await dialog.waitFor({ state: 'detached' });
}

/** What a device has stored. Messages aren't included, because they can be stored under former keys as well. */
async function holdings({ page }: StormDevice, name: MemberName) {
  const { pubkey } = memberNamed(name);
  // Undefined if nothing of this kind is stored.
  const newestOf = (events: readonly Rumor[], kind: number) =>
    events.filter((event) => event.kind === kind).toSorted(newerFirst)[0];
  const own = (await storedEvents(page, 'main')).filter((event) => event.pubkey === pubkey);
  const shared = await storedEvents(page);
  // Without a stored list, as before the first change of keys, the members are an empty array.
  const members = newestOf(shared, GUESTBOOK_SNAPSHOT_KIND)?.content ?? '[]';
  const received = await storedEvents(page, dmStoreTenant(pubkey));
  // Names are collected in a set, because several stored events can contain the same channel.
  // Sorting makes the result independent of the order in which a device received things.
  return {
    channels: [...new Set(shared.flatMap(({ content }) => /"(Pier \d)"/.exec(content)?.[1] ?? []))].toSorted(),
    members: (JSON.parse(members) as string[]).toSorted(),
    privateMessages: received.map(({ content }) => content).toSorted(),
    follows: newestOf(own, FOLLOW_LIST_KIND)?.tags,
  };
}
