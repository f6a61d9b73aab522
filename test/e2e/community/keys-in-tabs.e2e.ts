// Key changes must happen exactly once, however many tabs are open, and even if the tab that started them is closed.
// The tests call the functions behind the UI.
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelRekeyRequest } from '#src/community/sync/rekey/types.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { openBrowser } from '../support/open-browser.ts';
import type { MemberTools } from '../support/member-tools.tsx';
import { on, openMemberDevice, openMemberTab } from '../support/member-devices.ts';
import { startNetworkWithTools } from '../support/network-with-tools.ts';

/** Counted from the moment in which a tab is closed. */
const ENDED_WITHIN = { timeout: 30_000 };
/**
 * Fifteen minutes, given to the beforeEach hook and to each test. One ban alone may poll for up to
 * 150 seconds, and the first test makes five of them.
 */
const WHOLE_MS = 900_000;

/**
 * The network is started once for the whole file, so bans and epochs carry over from one test to
 * the next. That is why the tests compare with an epoch they read themselves, and why no member is
 * banned twice.
 */
let network: Awaited<ReturnType<typeof startNetworkWithTools>>;
let browser: Browser;
let tabs: readonly [Page, Page];

beforeAll(async () => {
  browser = await openBrowser();
  network = await startNetworkWithTools();
});
// The browser goes first, so no page is still connected when the network stops.
afterAll(async () => {
  await browser.close();
  await network.close();
});
/** The tabs stay open without any input. */
beforeEach(async () => {
  // The second tab is opened in the context of the first. Both therefore belong to one signed-in
  // device and share its browser storage, as two tabs of a real user do.
  const first = await openMemberDevice(browser, network.info, 'owner');
  tabs = [first, await openMemberTab(first.context(), network.info)];
  // No test starts before both tabs report that their page is whole.
  await Promise.all(tabs.map((tab) => tab.evaluate(async () => (await pageTools.member()).pageIsWhole())));
  // Vitest runs a function returned from beforeEach as cleanup after the test. Closing the context
  // also closes the extra tabs that openTab added to it.
  return () => first.context().close();
}, WHOLE_MS);

/**
 * The name must exist in the network's member list. An unknown one fails here with a TypeError.
 */
const keyOf = (name: string) => network.info.members.find((member) => member.name === name)!.pubkey as Pubkey;
const openTab = () => openMemberTab(tabs[0].context(), network.info);
/**
 * Epochs are read in tabs[0], which no test closes. They are bigints, hence the 1n and 2n in the
 * expectations.
 */
const rootEpoch = () => on(tabs[0], ({ community }) => community.rootEpoch, undefined);
/**
 * Gives undefined while the page has no private channel, so a poll on it goes on instead of
 * throwing.
 */
const channelEpoch = () => on(tabs[0], ({ community }) => community.privateChannels[0]?.epoch, undefined);
/**
 * Read in tabs[1], which never starts a ban itself, so a ban shows up here only after it has
 * reached another tab.
 */
const bannedNow = () => on(tabs[1], ({ state }) => [...state.banned], undefined);

/** Bans a member permanently. The tab is closed when the ban reaches the step `moment`. */
async function ban(tab: Page, target: Pubkey, moment?: string): Promise<void> {
  // The exposed function runs in the test process, which is what lets a page cause its own
  // closing. Without a moment nothing equals undefined and the tab stays open. Playwright refuses
  // to expose the same name twice on a page, so a tab can be passed to ban only once.
  await tab.exposeFunction('reach', (reached: string) => void (reached === moment && tab.close()));
  // Closing the tab makes the running call reject, and the catch turns that into text that the
  // poll can compare. Any other error also becomes text, matches neither 'closed' nor 'done', and
  // leads to another attempt.
  const attempt = () =>
    on(
      tab,
      async ({ moderation }, member) => {
        const { reach } = globalThis as unknown as { readonly reach: (moment: string) => void };
        const onRekeyProgress = ({ step }: { readonly step: string }) => reach(step);
        // Phases of the ban and steps of the key change both end up in reach, so a moment may be
        // the name of either.
        await moderation.banMany({ targets: [member], forceRotate: true, onPhase: reach, onRekeyProgress });
        return 'done';
      },
      target,
    ).catch((error: Error) => error.message);
  // At first, the member list is still loading.
  await expect.poll(attempt, { timeout: 150_000 }).toContain(moment ? 'closed' : 'done');
}

test(
  'a ban whose tab was closed is completed by another tab, with only one change of keys',
  async () => {
    // Paired by index with the names below: tomas is banned with 'silence', sven with 'channels'.
    // Each round needs a new member, because the earlier ones stay banned.
    const moments = ['silence', 'roles', 'encrypting', 'rolling', 'channels'];
    for (const [at, name] of ['tomas', 'yuki', 'greta', 'lin', 'sven'].entries()) {
      const tab = await openTab();
      // Must be read before the ban starts, as the expected value is counted from it.
      const epoch = await rootEpoch();
      await ban(tab, keyOf(name), moments[at]);
      // Ban and epoch are checked together. If the epoch was 4n, the poll ends at [true, 5n].
      const outcome = async () => [(await bannedNow()).includes(keyOf(name)), await rootEpoch()];
      await expect.poll(outcome, ENDED_WITHIN).toEqual([true, epoch + 1n]);
      // Leaves time for another tab to repeat the change by mistake. A second change would raise
      // the epoch to epoch + 2n and fail the next line.
      await tabs[0].waitForTimeout(5_000);
      // The moment stands on both sides so that a failure shows which step was interrupted.
      expect([moments[at], await rootEpoch()]).toEqual([moments[at], epoch + 1n]);
    }
  },
  WHOLE_MS,
);

test(
  'two bans in two tabs at the same time both take effect',
  async () => {
    const epoch = await rootEpoch();
    const names = ['farid', 'mateo'];
    const more = await Promise.all([openTab(), openTab()]);
    // No moment is given, so both tabs stay open and both calls have to end with 'done'.
    await Promise.all(more.map((tab, at) => ban(tab, keyOf(names[at]!))));
    await expect.poll(bannedNow).toEqual(expect.arrayContaining(names.map(keyOf)));
    // If both were banned before the first change of keys, that change locks out both.
    await expect.poll(rootEpoch).toBeGreaterThan(epoch);
    const holders = () =>
      on(tabs[0], ({ holdersAmong }, pubkeys) => holdersAmong(pubkeys), [...names, 'alice'].map(keyOf));
    // Alice was not banned and must still hold the keys. Without her, an empty result could also
    // mean that nobody was found.
    await expect.poll(holders).toEqual([keyOf('alice')]);
    await Promise.all(more.map((tab) => tab.close()));
  },
  WHOLE_MS,
);

test(
  'a change of a private channel’s key is completed exactly once after its tab was closed',
  async () => {
    const findPrivate = ({ state }: MemberTools) =>
      [...state.channels].find(([, { isPrivate }]) => isPrivate)![0] as ChannelId;
    const channelIdHex = await on(tabs[0], findPrivate, undefined);
    const epoch = (await channelEpoch())!;
    const first = await openTab();
    const begin = async ({ channelRekeyNoted, keys }: MemberTools, request: ChannelRekeyRequest) => {
      // Requested before the key change begins, so that the signal can't be missed.
      const noted = channelRekeyNoted();
      // Not awaited, because the tab is to be closed while this may still be running.
      void keys.rekeyChannel(request);
      await noted;
    };
    await on(first, begin, { channelIdHex, keepRecipients: ['alice', 'bob'].map(keyOf), removedTargets: [] });
    await first.close();
    await expect.poll(channelEpoch, ENDED_WITHIN).toBe(epoch + 1n);

    const second = await openTab();
    const target = { kind: 'member', id: keyOf('alice') } as const;
    const overwrite = { scope: channelIdHex, target, allow: 0n, deny: PERMISSIONS.VIEW_CHANNEL };
    // This time the key change is not requested directly. It has to follow from denying alice the
    // permission to view the channel.
    await on(second, ({ ranked }, denied) => ranked.setOverwrites([denied]), overwrite);
    await second.close();
    await expect.poll(channelEpoch, ENDED_WITHIN).toBe(epoch + 2n);
    // A third change would show up within this time.
    await tabs[0].waitForTimeout(20_000);
    expect(await channelEpoch()).toBe(epoch + 2n);
  },
  WHOLE_MS,
);

test(
  'two invites accepted in two tabs at the same time are both kept',
  async () => {
    const founder = await withCommunityTools(await openMemberDevice(browser, network.info, 'bob'));
    const names = ['Harbour', 'Lighthouse'];
    // The links are made one after another, so links[0] belongs to Harbour and links[1] to
    // Lighthouse.
    const links = await founder.evaluate(async (wanted) => {
      const { act, found } = globalThis.communityTools!;
      const made: string[] = [];
      for (const name of wanted) made.push(await act(await found(name), 'createInviteLink', {}));
      return made;
    }, names);
    // Both tabs load their tools first, so that the two joins below start together.
    await Promise.all(tabs.map(withCommunityTools));
    const joining = tabs.map((tab, at) => tab.evaluate((link) => globalThis.communityTools!.join(link), links[at]!));
    expect(await Promise.all(joining)).toEqual(names);

    const otherDevice = await openMemberDevice(browser, network.info, 'owner');
    // tabs[1] accepted only Lighthouse, so Harbour has to reach it from the other tab. The other
    // device accepted neither.
    for (const device of [tabs[1], otherDevice]) {
      const named = () => on(device, ({ listed }) => listed, undefined);
      await expect.poll(named, ENDED_WITHIN).toEqual(expect.arrayContaining(names));
    }
    // The cleanup in beforeEach closes the context of the tabs, not these two.
    await Promise.all([founder, otherDevice].map((device) => device.context().close()));
  },
  WHOLE_MS,
);

async function withCommunityTools(page: Page): Promise<Page> {
  // The braces drop the result, since evaluate would otherwise try to send the tools back to the
  // test process.
  await page.evaluate(async () => {
    await pageTools.community();
  });
  return page;
}
