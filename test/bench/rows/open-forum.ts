/*
 * Fills a chat and a forum on one device with 5,000 entries each, then compares how long they take
 * to open from the store.
 */
import { arrive, fillHistory, openFromStore } from '../chat.ts';

const page = await arrive('yuki');
const address = await page.getByRole('link', { name: /^how-to/ }).getAttribute('href');
await page.getByRole('link', { name: /^how-to/ }).click();
await page.getByRole('article', { name: 'Your first picture' }).waitFor();
await fillHistory(page, 5_000);
// The last part of the link's address is the forum's id, which directs this filling there.
await fillHistory(page, 5_000, undefined, address?.split('/').at(-1));

export default {
  name: 'open a forum of 5,000 posts',
  peer: 'a chat of 5,000 messages',
  atMost: 1.3,
  ours: () => openFromStore(page, /^how-to/, 'Posts'),
  theirs: () => openFromStore(page, /^Chat/, 'Messages'),
};
