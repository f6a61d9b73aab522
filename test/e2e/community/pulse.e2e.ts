// Statistics of the community's activity, which all members can read.
import { setTimeout } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { seededCommunity } from '../../network/seed-community.ts';
import { IN_VOICE, makePulseRecords, ONLINE } from '../../network/seed-pulse.ts';
import { DESK, openMemberPages, PHONE } from '../support/member-pages.ts';
import { pageFaults } from '../support/steps.ts';
import { channelStream, writeMessages } from '../support/written-messages.ts';

const { arrive, ownRelays } = openMemberPages({ inOwnCommunity: true });
const RECORDED = { hourlyDays: 2, dailyDays: 12 };

async function addRecords(): Promise<void> {
  const [first, ...others] = ownRelays();
  const community = seededCommunity([first!, ...others].map(({ url }) => url));
  const nowSecs = Math.floor(Date.now() / 1000);
  // The records go straight into the relays, so this has to finish before a page opens that should
  // find them.
  for await (const record of makePulseRecords(community, nowSecs, RECORDED)) {
    for (const relay of ownRelays()) relay.add(record);
  }
}

/** Writes a question and an answer to one channel. The answer is a minute old. */
async function talk(question: string, minutesAgo: number, answer: string): Promise<void> {
  // One reading of the clock serves both messages, so their distance is exact. With 480 minutes,
  // the question is 28,800,000 ms old and the answer 60,000 ms. `minutesAgo` must be above 1, or
  // the answer wouldn't be the later one.
  const nowMs = Date.now();
  const asked = await writeMessages('antennas', [{ text: question, ms: nowMs - minutesAgo * 60_000 }]);
  // A reply quotes the id of the message inside the wrap, not the id of the wrap, so the wrap has
  // to be opened first.
  const { rumorId } = openStreamRumor(asked[0]!, channelStream('antennas'));
  const reply = { text: answer, ms: nowMs - 60_000, tags: [['q', rumorId]] };
  const answered = await writeMessages('antennas', [reply], 'lin');
  for (const relay of ownRelays()) relay.add(...asked, ...answered);
}

const openPulse = async (page: Page) => {
  await page.getByRole('link', { name: 'Feed' }).click();
  await page.getByRole('button', { name: 'Pulse' }).click();
};
const choosePeriod = async (page: Page, name: string) => {
  await page.getByRole('button', { name: /^Activity period/ }).press('Enter');
  await page.getByRole('menuitemradio', { name }).press('Enter');
};
/**
 * The name includes the metric, so waiting for this chart also waits until the page has switched
 * to that metric.
 */
const chart = (page: Page, metric: string) => page.getByRole('application', { name: `Activity chart: ${metric}` });
/** The chart's description of the selected point. */
const readout = (page: Page) => page.getByRole('region', { name: 'Statistics' }).getByRole('status');

test('the Pulse page shows current discussions and older ones with new replies', async () => {
  // Both answers are a minute old, so the age of the question decides: the one from eight hours
  // ago belongs to 'New replies', the one from two minutes ago to 'Being discussed'.
  await talk('Who turned the dish?', 8 * 60, 'The wind did.');
  await talk('Is there soup?', 2, 'Lentils.');
  const page = await arrive('alice');
  // The channel is opened first, and its last answer awaited, so that the device has read the
  // messages before the Pulse page is checked.
  await page.getByRole('link', { name: /^antennas/ }).click();
  await page.getByText('Lentils.').waitFor();
  await openPulse(page);
  const among = (name: string) => page.getByRole('region', { name });
  await among('New replies').getByRole('button', { name: 'Who turned the dish?' }).waitFor();
  await among('Being discussed').getByRole('button', { name: 'Is there soup?' }).waitFor();
  // Alice's is the only page open in this test, and the two calls of `talk` make the two dialogs
  // counted next.
  await among('Now').getByRole('button', { name: '1 online' }).waitFor();
  await among('Now').getByRole('button', { name: '2 live dialogs' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Who turned the dish?' }).click();
  await page.getByText('The wind did.').waitFor();
});

test('the Pulse charts can be read by keyboard, and lead to the counted messages', async () => {
  await addRecords();
  // Just after midnight, there would be no other messages from today.
  const saidToday = await writeMessages('antennas', [{ text: 'The mast is up.', ms: Date.now() }]);
  for (const relay of ownRelays()) relay.add(...saidToday);
  // The expected values below are computed with UTC hours and weekdays, so the browser must cut
  // its hours and days at the same places.
  const page = await arrive('alice', { ...DESK, timezoneId: 'UTC' });
  await openPulse(page);
  await page.getByRole('radio', { name: 'Online' }).press('Space');
  const online = chart(page, 'Online');
  // Selects the last point, the current hour. The first step to the left in the loop then lands on
  // the hour before, which is `hoursAgo` 1.
  await online.press('End');
  // The current hour is still being recorded, so the test starts with the previous one.
  for (let hoursAgo = 1; hoursAgo <= 5; hoursAgo++) {
    await online.press('ArrowLeft');
    const start = new Date(Date.now() - hoursAgo * HOUR * 1000);
    const isWeekend = [0, 6].includes(start.getUTCDay());
    // The records have two more people at weekends. If `ONLINE` gave 7 for the hour, the test
    // would expect 9 on a Saturday and 7 on a Monday, both as the value and as the peak.
    const people = ONLINE[start.getUTCHours()]! + (isWeekend ? 2 : 0);
    await expect.poll(() => readout(page).innerText()).toMatch(new RegExp(`^${people} · .* · Peak ${people}$`));
  }
  await online.press('Escape');
  // Escape must clear the selection, so that a later readout can't be left over from this one.
  await expect.poll(() => readout(page).innerText()).toBe('');

  await choosePeriod(page, '7 days');
  await page.getByRole('radio', { name: 'Minutes' }).press('Space');
  const minutes = chart(page, 'Minutes');
  await minutes.press('Home');
  // Each person in voice for an hour adds 60 minutes. Three people in one hour and two in the next
  // make 300. The first point of the period is a past day, so all its hours count.
  const aDay = IN_VOICE.reduce((sum, people) => sum + people * 60, 0);
  await expect.poll(() => readout(page).innerText()).toMatch(new RegExp(`^${aDay} · `));

  // In the yearly view each step is a week, which has two busier days.
  await choosePeriod(page, 'Year');
  await page.getByRole('radio', { name: 'Online' }).press('Space');
  await online.press('Home');
  // The mean over the day, plus two people on two of seven days, which is 4 / 7 or about 0.57.
  // With a daily mean of 5, the chart would have to show 5.6.
  const aWeek = ONLINE.reduce((sum, people) => sum + people, 0) / 24 + (2 * 2) / 7;
  await expect.poll(() => readout(page).innerText()).toMatch(new RegExp(`^${aWeek.toFixed(1)} · `));
  // The heat map is checked in minutes of voice, so the metric and the period are set back first.
  await choosePeriod(page, '7 days');
  await page.getByRole('radio', { name: 'Minutes' }).press('Space');

  const heat = page.getByRole('region', { name: 'When we are active' });
  // `getUTCDay` counts from Sunday as 0, which is the order of this list. On a Wednesday it gives
  // 'Tue'. Yesterday is used because all its hours are over.
  const yesterday = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'][new Date(Date.now() - DAY * 1000).getUTCDay()];
  await heat.getByRole('button', { name: new RegExp(`^${yesterday}, 12 AM`) }).focus();
  // From midnight, End goes to 11 PM, and three steps to the left lead over 10 and 9 to 8 PM. That
  // is hour 20, whose number is expected below.
  for (const key of ['End', 'ArrowLeft', 'ArrowLeft', 'ArrowLeft']) await page.keyboard.press(key);
  const evening = new RegExp(`^${yesterday}, 8 PM · ${IN_VOICE[20]! * 60}$`);
  await expect.poll(() => heat.getByRole('status').innerText()).toMatch(evening);
  // On a busy machine the member list loads last, and its placeholder alone can't be checked.
  await page.getByRole('complementary', { name: 'Members' }).waitFor();
  expect(await pageFaults(page)).toEqual([]);

  await page.getByRole('radio', { name: 'Messages' }).press('Space');
  const messages = chart(page, 'Messages');
  // The last point is today, which has at least the message written at the start of the test, so
  // its count can't be zero.
  await messages.press('End');
  // Before the messages have been read, the point leads nowhere.
  await expect.poll(() => readout(page).innerText()).toMatch(/^[1-9]/);
  await messages.press('Enter');
  const list = page.getByRole('dialog');
  await list.getByRole('button').first().press('Enter');
  await list.waitFor({ state: 'detached' });
  // The message box shows that choosing a message has led from the chart into a channel.
  await page.getByRole('textbox', { name: /^Message #/ }).waitFor();
});

test('members who were online for some minutes are counted after they have left', async () => {
  const there = await Promise.all([arrive('alice'), arrive('bob')]);
  // Puts the pages' timers under the control of the test, so that minutes can pass on them within
  // seconds.
  for (const page of there) await page.clock.install();
  for (let secs = 0; secs < 180; secs += 5) {
    // There are 36 steps of five seconds, three minutes in all. Both pages take each step
    // together, so neither runs ahead of the other by more than one.
    await Promise.all(there.map((page) => page.clock.runFor(5_000)));
    // Gives the relays time to answer.
    await setTimeout(100);
  }
  // Both leave before the reader arrives, so the figure has to come from what was recorded and not
  // from who is online now.
  await Promise.all(there.map((page) => page.close()));
  const page = await arrive('lin');
  await openPulse(page);
  await page.getByRole('radio', { name: 'Online' }).click();
  // The number and its label may stand on separate lines, which `\s+` allows. The pattern accepts
  // 1.5 to 1.9, or 2.
  const figures = page.getByRole('region', { name: 'Statistics' });
  // Each device hears of the other a little late, so the average may be below 2.
  await expect.poll(() => figures.innerText()).toMatch(/^(1\.[5-9]|2)\s+Average online$/m);
});

test('on a phone the Pulse page fits the screen, and the chosen period survives a reload', async () => {
  const page = await arrive('lin', PHONE);
  // On a phone the open channel covers the list, so the way to the page starts by going back. That
  // is why `openPulse` isn't used here.
  await page.getByRole('button', { name: 'Back to channels' }).tap();
  await page.getByRole('complementary').getByRole('link', { name: 'Feed' }).tap();
  await page.getByRole('button', { name: 'Pulse' }).tap();
  await choosePeriod(page, 'All time');
  await page.getByRole('button', { name: 'Activity period: All time' }).waitFor();
  const compare = page.getByRole('button', { name: 'Compare' });
  // The button stays on the page and is only marked as disabled, so the test reads the attribute.
  await expect.poll(() => compare.getAttribute('aria-disabled')).toBe('true');
  const pane = page.getByRole('region', { name: 'Feed views' });
  // A difference above zero would mean that the content is wider than the pane and could be
  // scrolled sideways.
  expect(await pane.evaluate(({ clientWidth, scrollWidth }) => scrollWidth - clientWidth)).toBe(0);
  await page.reload();
  await page.getByRole('button', { name: 'Activity period: All time' }).waitFor();
});
