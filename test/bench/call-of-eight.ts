// A user types in a channel while its call shows eight participants, and a ninth joins. One page plays seven of them:
// it sends small pictures and a voice for each, encrypted with the channel's keys.
import { readFile } from 'node:fs/promises';
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Locator, Page } from 'playwright-core';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { VOICE_PRESENCE_KIND, voicePresenceTags } from '#src/calls/signals/presence.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import {
  deriveChannelStreamKey,
  deriveVoiceMediaKey,
  deriveVoiceSenderKey,
  deriveVoiceSignerKey,
} from '#src/community/protocol/keys/stream-keys.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { fixedBytes, type Member, MEMBERS } from '../network/seed-members.ts';
import { arrive, emptyPage, openChat, SETTLED_MS } from './chat.ts';

const CHANNEL = 'on-air';
const NAMES = ['owner', 'alice', 'bob', 'yuki', 'greta', 'mateo', 'lin'];
const SAY_AGAIN_MS = 20_000;
const LETTERS = 60;

/**
 * The epoch 0n recurs in the stream key, the media key, the binding tags and the room's key. They
 * must agree with each other, or the pages can't match the seven senders with this channel's call.
 */
const root = fixedBytes('root');
const channelId = fixedBytes(`channel ${CHANNEL}`);
const stream = deriveChannelStreamKey(root, channelId, 0n);
const mediaKey = deriveVoiceMediaKey(root, channelId, 0n);

/**
 * Puts `inCall` into the call and leaves `outside` beside it. The pictures are being sent before
 * the seven announce themselves, and the function resolves only when all of them are visible, so
 * that later timings don't include this start.
 */
export async function callOfEight(): Promise<{ readonly inCall: Page; readonly outside: Page }> {
  const [inCall, outside] = await Promise.all([arrive('ines'), arrive('tomas')]);
  // This has to come before the first call, because connections that are opened earlier are not
  // recorded. A reload would undo it.
  for (const page of [inCall, outside]) await page.evaluate(noteConnections);
  await inCall.getByRole('link', { name: CHANNEL }).first().click();
  await inCall.getByRole('button', { name: 'Unmute microphone' }).first().waitFor();
  // The same identity, for example "alice 1", goes into the access token, the media key and the
  // presence. With different strings, a picture could be neither decrypted nor matched to its
  // member.
  const senders = NAMES.map((name) => ({ member: MEMBERS.find((each) => each.name === name)!, identity: `${name} 1` }));
  await sendPictures(senders.map(({ identity }) => identity));
  const announce = () => senders.forEach(({ identity, member }) => void sayPresent(member, identity));
  announce();
  setInterval(announce, SAY_AGAIN_MS);
  // A video element has a width of 0 until its stream's size is known, so counting elements alone
  // would end the wait too early. The user's own camera is still off, which is why the count is
  // exactly seven.
  await inCall.waitForFunction(
    (count) => [...document.querySelectorAll('video')].filter(({ videoWidth }) => videoWidth > 0).length === count,
    NAMES.length,
  );
  await inCall.waitForTimeout(SETTLED_MS);
  return { inCall, outside };
}

/**
 * Builds the member's message in three layers: a rumor with the call's state, a seal made with the
 * member's own signer, and a wrap made with the channel's stream key. The wrap goes straight into
 * the relays, so these members need no page of their own.
 */
async function sayPresent({ pubkey, secretKey }: Member, identity: string): Promise<void> {
  const { network } = await openChat();
  const state = { hand: false, recording: false, noRecord: false, muted: true, screen: false, camera: true };
  const about = voicePresenceTags('joined', identity, network.info.voice?.brokers[0], {
    ...state,
    additionalIdentities: [],
  });
  const rumor = buildStreamRumor({
    kind: VOICE_PRESENCE_KIND,
    content: 'joined',
    tags: [...channelBindingTags(bytesToHex(channelId) as ChannelId, 0n), ...about],
    pubkey,
    ms: Date.now(),
  });
  const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, new SecretKeySigner(secretKey));
  const wrap = await wrapStreamSeal(seal, stream, Math.floor(Date.now() / 1_000), { ephemeral: true });
  for (const relay of network.relays) relay.add(wrap);
}

async function sendPictures(identities: readonly string[]): Promise<void> {
  const { voice } = (await openChat()).network;
  if (!voice) throw new Error('calls need livekit-server on the PATH');
  const { brokers, media } = voice;
  const page = await emptyPage();
  await page.goto(media.url.replace(/^ws/, 'http'));
  // The path is relative to the working directory, so the benchmark has to be started in the
  // folder that contains `node_modules`.
  const client = 'node_modules/livekit-client/dist/livekit-client';
  await page.addScriptTag({ path: `${client}.umd.js` });
  const room = deriveVoiceSignerKey(root, channelId, 0n).pk;
  const senders = identities.map((identity) => ({
    identity,
    token: brokers[0].tokenFor(room, identity),
    key: [...deriveVoiceSenderKey(mediaKey, identity)],
  }));
  // The worker's code travels as text, because the page is on the media server's origin, which
  // doesn't serve that file.
  await page.evaluate(sendAll, [media.url, senders, await readFile(`${client}.e2ee.worker.js`, 'utf8')] as const);
}

interface Sender {
  readonly identity: string;
  readonly token: string;
  readonly key: readonly number[];
}

/**
 * Runs inside the page, so it can use only its argument and the browser's globals. A constant of
 * this module would be undefined there.
 */
async function sendAll([url, senders, cipher]: readonly [string, readonly Sender[], string]): Promise<void> {
  const { LivekitClient } = globalThis as unknown as { LivekitClient: typeof import('livekit-client') };
  const script = URL.createObjectURL(new Blob([cipher], { type: 'text/javascript' }));
  const canvas = document.createElement('canvas');
  [canvas.width, canvas.height] = [320, 180];
  const pen = canvas.getContext('2d')!;
  // A canvas stream delivers a new frame only after something was drawn. Drawing every 66 ms gives
  // about 15 changes a second, which matches the capture rate below. The colour goes once round in
  // 7.2 seconds.
  setInterval(() => {
    pen.fillStyle = `hsl(${(performance.now() / 20) % 360} 60% 50%)`;
    pen.fillRect(Math.random() * 300, Math.random() * 160, 60, 60);
  }, 66);
  // `onSetEncryptionKey` is protected in the base class, so a subclass is needed to call it. The
  // raw bytes are imported as HKDF material, from which the encryption worker derives the actual
  // key.
  class Keys extends LivekitClient.BaseKeyProvider {
    async set(key: readonly number[], identity: string) {
      const bytes = new Uint8Array(key);
      const material = await crypto.subtle.importKey('raw', bytes, 'HKDF', false, ['deriveBits', 'deriveKey']);
      this.onSetEncryptionKey(material, identity);
    }
  }
  await Promise.all(
    senders.map(async ({ identity, key, token }) => {
      // Each participant has a key of its own, so no key is shared. The keys are not ratcheted
      // either.
      const keyProvider = new Keys({ sharedKey: false, ratchetWindowSize: 0, failureTolerance: -1, keySize: 256 });
      const room = new LivekitClient.Room({ encryption: { keyProvider, worker: new Worker(script) } });
      // The key is set and encryption is switched on before anything is published, so that no
      // frame leaves unencrypted.
      await keyProvider.set(key, identity);
      await room.setE2EEEnabled(true);
      // Without this, each of the seven would also receive the other six: 42 pictures to decode in
      // one page, which would slow down the machine during the measurements.
      await room.connect(url, token, { autoSubscribe: false });
      await room.localParticipant.publishTrack(canvas.captureStream(15).getVideoTracks()[0]!, {
        source: LivekitClient.Track.Source.Camera,
        simulcast: false,
        videoEncoding: { maxBitrate: 150_000, maxFramerate: 15 },
      });
      // One voice is enough, because `joinCall` waits only for the first one. The sound comes from
      // the browser's fake microphone.
      if (identity === senders[0]?.identity) await room.localParticipant.setMicrophoneEnabled(true);
    }),
  );
}

type CallingPage = typeof globalThis & { connections?: RTCPeerConnection[] };

function noteConnections(): void {
  const connections: RTCPeerConnection[] = [];
  (globalThis as CallingPage).connections = connections;
  // The `extends` clause is evaluated before the assignment, so the new class inherits from the
  // browser's own one and not from itself.
  globalThis.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(options?: RTCConfiguration) {
      super(options);
      connections.push(this);
    }
  };
}

/** The voices and pictures that the page can play. It drops those that it can't decrypt. */
const received = (page: Page) =>
  page.evaluate(async () => {
    const { connections = [] } = globalThis as CallingPage;
    // The list is never shortened, so it also holds the connections of calls that the page has
    // left.
    const open = connections.filter(({ connectionState }) => connectionState === 'connected');
    const reports = await Promise.all(open.map((connection) => connection.getStats()));
    const streams = reports
      .flatMap((report) => [...(report as unknown as Map<string, RTCInboundRtpStreamStats>).values()])
      .filter(({ type }) => type === 'inbound-rtp');
    return {
      voices: streams
        .filter(({ jitterBufferEmittedCount = 0, kind }) => kind === 'audio' && jitterBufferEmittedCount > 0)
        .map(({ ssrc }) => ssrc),
      pictures: streams.filter(({ framesDecoded = 0 }) => framesDecoded > 0).map(({ ssrc }) => ssrc),
    };
  });

/** How long it takes after clicking the buttons, in milliseconds. */
async function msUntil(isThere: () => Promise<boolean>, ...buttons: readonly Locator[]): Promise<number> {
  // The clock starts before the first click, so the clicks themselves count. The result can be too
  // long by one check and its pause of 10 ms. There is no time limit here.
  const startMs = performance.now();
  for (const button of buttons) await button.click();
  while (!(await isThere())) await new Promise((resolve) => setTimeout(resolve, 10));
  return performance.now() - startMs;
}

/** The time from clicking "Join voice" until the page plays a voice, in milliseconds. */
export async function joinCall(page: Page): Promise<number> {
  // Can be called repeatedly: a page that is still in the call leaves it first. Otherwise it opens
  // the channel's chat by the row's button, since a click on the link, as in `callOfEight`, would
  // already join.
  const [leave, join] = ['Leave call', 'Join voice'].map((name) => page.getByRole('button', { name }).first());
  if (await leave!.isVisible()) {
    await leave!.click();
  } else {
    const row = page.locator('.group\\/row', { has: page.getByRole('link', { name: CHANNEL }) });
    await row.hover();
    await row.getByRole('button', { name: 'Open chat' }).click();
    await page.getByRole('textbox', { name: `Message #${CHANNEL}` }).waitFor();
  }
  await join!.waitFor();
  // Gives the previous call time to end. A voice on a connection that still counts as connected
  // would stop the clock at once.
  await page.waitForTimeout(SETTLED_MS);
  return msUntil(async () => (await received(page)).voices.length > 0, join!);
}

/** The time from switching the microphone and the camera on until the other page plays both, in milliseconds. */
export async function showUp(page: Page, other: Page): Promise<number> {
  await joinCall(page);
  // The other page already plays the seven pictures and a voice, so only stream ids that are
  // missing from this snapshot show that the newcomer has arrived.
  const before = await received(other);
  const isSeen = async () => {
    const { pictures, voices } = await received(other);
    return voices.some((id) => !before.voices.includes(id)) && pictures.some((id) => !before.pictures.includes(id));
  };
  const buttons = ['Unmute microphone', 'Turn on camera'].map((name) => page.getByRole('button', { name }).first());
  return msUntil(isSeen, ...buttons);
}

/** The average time from a typed letter until the next frame, in milliseconds. */
export const typing = (page: Page): Promise<number> =>
  page.evaluate(async (letters) => {
    const field = document.querySelector('textarea');
    if (!field) throw new Error('there is no composer');
    field.focus();
    let spentMs = 0;
    for (let letter = 0; letter < letters; letter++) {
      // This pause between letters is not part of the measured time.
      await new Promise((resolve) => setTimeout(resolve, 50));
      const startMs = performance.now();
      document.execCommand('insertText', false, 'a');
      // The frame callback runs before the browser paints. The timeout after it fires once that
      // work is done, so layout and painting are usually included.
      await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve, 0));
      spentMs += performance.now() - startMs;
    }
    // Empties the field, so that the next run doesn't start with 60 letters in it.
    field.select();
    document.execCommand('delete');
    return spentMs / letters;
  }, LETTERS);

interface TraceEvent {
  readonly name: string;
  readonly ph: string;
  readonly pid: number;
  readonly tid: number;
  /**
   * The processor time that the thread spent, in microseconds. Waiting for a busy machine doesn't
   * count.
   */
  readonly tdur?: number;
  readonly args?: { readonly name?: string; readonly data?: { readonly frames?: readonly TracedFrame[] } };
}
interface TracedFrame {
  readonly url: string;
  readonly processId: number;
}

/** The longest task on the page's main thread while the user types, in milliseconds. */
export async function longestTask(page: Page): Promise<number> {
  const { browser } = await openChat();
  await browser.startTracing(page, {
    categories: ['toplevel', 'devtools.timeline', 'disabled-by-default-devtools.timeline'],
  });
  await typing(page);
  const { traceEvents } = JSON.parse(String(await browser.stopTracing())) as { readonly traceEvents: TraceEvent[] };
  // The trace covers several processes. The page's process is found by its URL in the list of
  // frames, and its main thread by the thread's name. Both ids are then needed to select its
  // events.
  const frames = traceEvents.flatMap(({ args }) => args?.data?.frames ?? []);
  const pid = frames.find(({ url }) => url === page.url())?.processId;
  const main = traceEvents.find((each) => each.pid === pid && each.args?.name === 'CrRendererMain');
  const tasks = traceEvents.filter((each) => each.tid === main?.tid && each.pid === pid && each.tdur !== undefined);
  // Also reached if the process or thread wasn't found, since nothing matches then. Without it,
  // the maximum of an empty list would be -Infinity.
  if (tasks.length === 0) throw new Error('nothing was traced');
  // Events can be nested, but an outer one includes the time of its inner ones, so the maximum is
  // a whole task. For example, 52,300 microseconds become 52.3.
  return Math.max(...tasks.map(({ tdur = 0 }) => tdur)) / 1_000;
}
