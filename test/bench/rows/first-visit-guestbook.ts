/*
 * Fills one guestbook beforehand, then compares the entries sent to a device with the number of
 * its members.
 */
import { entriesSent, fillGuestbook, MEMBERS } from '../large-guestbook.ts';

const guestbook = await fillGuestbook('mateo');

export default {
  name: 'guestbook entries that two relays send to a new device',
  figures: 'counts',
  peer: 'the guestbook has',
  atMost: 1.25,
  ours: () => entriesSent(guestbook),
  theirs: () => MEMBERS,
};
