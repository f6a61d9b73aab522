/*
 * Prepares one device with 300 channels, 5,000 messages and 2,000 dialogs, then times the opening
 * of topics and dialogs against the chat. Both rows share the page and the peer, so they differ
 * only in what is opened.
 */
import { appDataLabel, APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { memberNamed } from '../../network/seed-members.ts';
import { fillHistory, openFromStore, signIn, storeRumors } from '../chat.ts';
import { foundTown } from '../town.ts';

const DIALOGS = 2_000;
const MESSAGES = 5_000;
const FEED = /^Feed/;

const town = await foundTown({ members: 50, channels: 300, changes: 0 }, 'lin', 'sven');
const { idHex } = town.community;
const page = await town.openDevice();
await signIn(page, 'sven');
// The first message has to be on the screen before the history is filled.
await page.getByRole('region', { name: 'Messages' }).getByRole('article').first().waitFor();
await fillHistory(page, MESSAGES, undefined, town.mainChannelId);

const hex = (number: number) => number.toString(16).padStart(64, '0');
const nowSecs = Math.floor(Date.now() / 1000);
/**
 * Each dialog refers to ten messages in a row: dialog 0 to numbers 0 to 9, dialog 1 to 1 to 10.
 * The 50 tags come to 40 dialogs each.
 */
const dialogs = Array.from({ length: DIALOGS }, (_, at) => {
  const messages = Array.from({ length: 10 }, (__, nth) => ({
    id: hex((at + nth) % MESSAGES),
    source: town.mainChannelId,
  }));
  const dialog = { id: hex(at + 1), title: `Dialog ${at}`, messages, topicIds: [], tags: [`tag${at % 50}`] };
  // The leading d replaces one digit, so the id keeps 64 digits and differs from the ids that hex
  // makes here. Each dialog is a second older than the one before.
  return {
    id: `d${hex(at).slice(1)}`,
    pubkey: memberNamed('lin').pubkey,
    created_at: nowSecs - at,
    kind: 30_078,
    tags: [['d', appDataLabel(APP_DATA.dialogs, idHex)]],
    content: JSON.stringify({ app: APP_DATA.dialogs, community: idHex, type: 'dialog', dialog }),
  };
});
await storeRumors(page, dialogs);

const peer = `a chat of ${MESSAGES.toLocaleString('en')} messages`;
const theirs = () => openFromStore(page, /^Chat/, 'Messages', FEED);
export default [
  { name: 'open 300 topics', peer, atMost: 1.3, ours: () => openFromStore(page, /^Topics/, 'Topics', FEED), theirs },
  {
    name: 'open 2,000 dialogs',
    peer,
    atMost: 1.3,
    ours: () => openFromStore(page, /^Dialogs/, 'Dialogs', FEED),
    theirs,
  },
];
