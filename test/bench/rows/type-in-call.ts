/*
 * Prepares one page in a call and one outside, which all rows share. The rows run in array order,
 * so typing is compared before `outside` is passed to `joinCall`, and the last row uses both
 * pages.
 */
import { callOfEight, joinCall, longestTask, showUp, typing } from '../call-of-eight.ts';

const { inCall, outside } = await callOfEight();

export default [
  {
    name: 'a letter in the chat beside a call of eight with pictures',
    peer: 'the same without a call',
    atMost: 1.5,
    ours: () => typing(inCall),
    theirs: () => typing(outside),
  },
  {
    name: 'the longest task of the page meanwhile',
    peer: '50 ms',
    atMost: 1,
    // Runs after the rounds of typing above, on the same page.
    ours: () => longestTask(inCall),
    theirs: () => 50,
  },
  {
    name: 'from joining that call to hearing it',
    peer: '3 s',
    atMost: 1,
    ours: () => joinCall(outside),
    theirs: () => 3_000,
  },
  {
    name: 'from switching microphone and camera on there to being heard and seen',
    peer: '2 s',
    atMost: 1,
    ours: () => showUp(outside, inCall),
    theirs: () => 2_000,
  },
];
