// The page's part in sharing a screen that the desktop shell encodes and publishes. The shell joins the room as a
// second participant, with its own token and key. The screen's audio is published by the user's own connection.
import { type Room, Track } from 'livekit-client';
import { deriveVoiceSenderKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { HevcCapability, HevcScreenShareOptions, HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import { Listeners } from '#src/core/listeners.ts';
import { reasonOf, reasonOr } from '#src/core/reason-of.ts';
import { requestVoiceToken, type VoiceToken } from '#src/core/voice/brokers.ts';
import {
  getHevcCapability,
  onHevcStatus,
  resetHevcPublisher,
  startHevcPublisher,
  stopHevcPublisher,
} from './capture/hevc/hevc-publisher.ts';
import type { MediaIdentity } from '../types.ts';
import { HevcSessionGate } from './hevc-session-gate.ts';
import { hevcShareError, hevcShareText } from './hevc-share-texts.ts';
import { screenShareAudioPublishOptions } from './publish-options.ts';
import { resolutionOf, type ScreenShareQuality } from './quality.ts';

export interface HevcScreenShareRoom {
  readonly token: VoiceToken | undefined;
  readonly room: Room | undefined;
  readonly voice: CommunityChannel['voice'];
  /**
   * Called with the identities of connections that only carry this user's screen. Their frames need encryption keys,
   * and each presence signal lists them.
   */
  readonly onIdentities: (identities: readonly MediaIdentity[]) => void;
  /** Announces the identities to the members at once. Rejects if no relay accepted the signal. */
  readonly announceIdentities: (identities: readonly MediaIdentity[]) => Promise<void>;
}

export interface HevcShareState {
  readonly capability: HevcCapability | undefined;
  readonly status: HevcScreenShareStatus;
  readonly previewTrack: MediaStreamTrack | undefined;
  readonly publisherIdentity: MediaIdentity | undefined;
}

interface Session {
  readonly room: Room;
  readonly stream: MediaStream;
  readonly identity: MediaIdentity;
  /** The screen's audio track, once it is published. */
  sound?: MediaStreamTrack;
}

type SentPicture = Pick<HevcScreenShareOptions, 'width' | 'height' | 'frameRate' | 'bitrate'>;

const STOPPED: HevcScreenShareStatus = { state: 'stopped', active: false };

export class HevcShare {
  #room: HevcScreenShareRoom;
  #state: HevcShareState = {
    capability: undefined,
    status: { state: 'idle', active: false },
    previewTrack: undefined,
    publisherIdentity: undefined,
  };
  readonly #changes = new Listeners();
  readonly #gate = new HevcSessionGate();
  /** Captured streams that aren't shared yet. */
  readonly #pending = new Set<MediaStream>();
  #session: Session | undefined;
  #identities: readonly MediaIdentity[] = [];
  /** Each step of a start checks this, and gives up if a newer start has begun. */
  #newestStart: symbol | undefined;

  constructor(room: HevcScreenShareRoom) {
    this.#room = room;
  }

  readonly subscribe = (onChange: () => void): Release => this.#changes.subscribe(onChange);
  readonly state = (): HevcShareState => this.#state;

  /** Takes over the room's current state. The token and the connection arrive after the constructor has run. */
  follow(room: HevcScreenShareRoom): void {
    this.#room = room;
  }

  /** Listens to the shell's status reports. The release function also ends the share. */
  watch(): Release {
    void getHevcCapability().then((capability) => this.#set({ capability }));
    const stopListening = onHevcStatus((status) => {
      if (!this.#gate.accept(status, this.#session !== undefined)) return;
      if (status.state === 'error' || status.state === 'stopped') void this.#end(false);
      this.#set({ status });
    });
    return () => {
      stopListening();
      void this.#end(true);
    };
  }

  readonly stop = async (): Promise<void> => {
    const ending = this.#end(true);
    this.#set({ status: { ...STOPPED, reason: 'requested' } });
    await ending;
  };

  /** Takes ownership of the stream, even if it fails. Ends a share that is already running first. */
  readonly start = async (stream: MediaStream, quality: ScreenShareQuality): Promise<void> => {
    const { token, room } = this.#room;
    const [picture] = stream.getVideoTracks();
    if (!token || !room || !picture) {
      stopStream(stream);
      throw hevcShareError(token && room ? 'noVideoTrack' : 'notConnected');
    }
    this.#discardPending();
    this.#pending.add(stream);
    const start = Symbol('start');
    this.#newestStart = start;
    const check = (text: 'cancelled' | 'switchCancelled' = 'cancelled') => {
      if (this.#newestStart !== start) throw hevcShareError(text);
    };
    const sourceEnded = () => {
      if (this.#session?.stream === stream) void this.#end(true);
      else if (this.#newestStart === start) this.#newestStart = undefined;
    };
    picture.addEventListener('ended', sourceEnded, { once: true });

    const sent = sentPicture(quality);
    let isSwitching = false;
    let session: Session;
    let ownToken: VoiceToken;
    try {
      await this.#requireEncoder(check);
      isSwitching = this.#session !== undefined;
      await this.#endPrevious();
      check(isSwitching ? 'switchCancelled' : 'cancelled');
      ownToken = await this.#requestToken(token.origin, check, isSwitching);
      session = { room, stream, identity: ownToken.identity };
      this.#adopt(session, sent);
    } catch (error) {
      this.#discard(stream);
      // The previous share has ended in any case.
      if (!this.#session && this.#state.status.active) this.#set({ status: STOPPED });
      throw error;
    }
    try {
      await this.#publish(session, ownToken, sent, check);
    } catch (error) {
      const message = reasonOr(error, hevcShareText('startFailed'));
      if (this.#newestStart === start && this.#session === session) {
        const ending = this.#end(true);
        this.#set({ status: { state: 'error', active: false, error: message } });
        await ending;
      }
      throw isSwitching ? hevcShareError('switchStartFailed', { detail: message }) : new Error(message);
    }
  };

  async #requireEncoder(check: () => void): Promise<void> {
    const capability = this.#state.capability ?? (await getHevcCapability());
    check();
    this.#set({ capability });
    if (!capability.available) throw new Error(capability.reason || hevcShareText('encoderUnavailable'));
  }

  async #endPrevious(): Promise<void> {
    const previous = this.#takeSession();
    resetHevcPublisher();
    const [stopped] = await Promise.allSettled([
      this.#stopShell(),
      this.#unpublishSound(previous, 'failed to replace H.265 screen-share audio'),
    ]);
    if (previous) await this.#withdrawIdentity('failed to withdraw replaced H.265 screen-share identity');
    if (stopped.status === 'fulfilled') return;
    throw hevcShareError(previous ? 'retireFailedSwitching' : 'retireFailed', { detail: reasonOf(stopped.reason) });
  }

  async #requestToken(origin: string, check: () => void, isSwitching: boolean): Promise<VoiceToken> {
    try {
      const token = await requestVoiceToken(origin, this.#room.voice.room);
      check();
      return token;
    } catch (error) {
      throw isSwitching ? hevcShareError('switchNoAccess', { detail: reasonOf(error) }) : error;
    }
  }

  #adopt(session: Session, picture: SentPicture): void {
    this.#pending.delete(session.stream);
    this.#session = session;
    this.#setIdentities([session.identity]);
    const { backend, encoder, device } = this.#state.capability ?? {};
    this.#set({
      status: {
        state: 'starting',
        active: true,
        backend: backend ?? undefined,
        encoder: encoder ?? undefined,
        device: device ?? undefined,
        ...picture,
        pipelineStage: hevcShareText('waitingFirstFrame'),
      },
    });
  }

  async #publish(
    session: Session,
    { url, token, identity }: VoiceToken,
    picture: SentPicture,
    check: () => void,
  ): Promise<void> {
    const [track] = session.stream.getVideoTracks();
    const [sound] = session.stream.getAudioTracks();
    const keyMaterial = bytesToBase64(deriveVoiceSenderKey(this.#room.voice.mediaKey, identity));
    await this.#room.announceIdentities(this.#identities);
    check();
    const status = await startHevcPublisher(track!, { url, token, keyMaterial, ...picture });
    check();
    if (!this.#gate.bind(status.sessionId)) throw hevcShareError('staleSession');
    this.#set({ previewTrack: track, publisherIdentity: identity });
    if (sound) {
      await session.room.localParticipant.publishTrack(sound, {
        ...screenShareAudioPublishOptions,
        source: Track.Source.ScreenShareAudio,
      });
      session.sound = sound;
      if (this.#session !== session) await this.#unpublishSound(session, 'failed to stop H.265 screen-share audio');
      check();
    }
    this.#set({ status });
  }

  async #end(isShellToStop: boolean): Promise<void> {
    this.#newestStart = undefined;
    this.#discardPending();
    const session = this.#takeSession();
    if (session) this.#set({ status: STOPPED });
    resetHevcPublisher();
    const stopShell = async () => {
      if (isShellToStop) await this.#stopShell();
    };
    await Promise.all([
      stopShell().catch((error: unknown) => console.warn('failed to stop H.265 shell publisher', error)),
      this.#unpublishSound(session, 'failed to stop H.265 screen-share audio'),
    ]);
    if (session) await this.#withdrawIdentity('failed to withdraw H.265 screen-share identity');
  }

  #takeSession(): Session | undefined {
    const session = this.#session;
    this.#session = undefined;
    this.#gate.retireCurrent();
    this.#set({ previewTrack: undefined, publisherIdentity: undefined });
    if (!session) return undefined;
    this.#setIdentities([]);
    stopStream(session.stream);
    return session;
  }

  async #stopShell(): Promise<void> {
    this.#gate.retire((await stopHevcPublisher()).sessionId);
  }

  async #unpublishSound(session: Session | undefined, failed: string): Promise<void> {
    if (!session?.sound) return;
    try {
      await session.room.localParticipant.unpublishTrack(session.sound);
    } catch (error) {
      console.warn(failed, error);
    }
  }

  /** Announces the remaining identities, which may belong to a newer share. */
  async #withdrawIdentity(failed: string): Promise<void> {
    try {
      await this.#room.announceIdentities(this.#identities);
    } catch (error) {
      console.warn(failed, error);
    }
  }

  #setIdentities(identities: readonly MediaIdentity[]): void {
    this.#identities = identities;
    this.#room.onIdentities(identities);
  }

  #discardPending(): void {
    for (const stream of this.#pending) this.#discard(stream);
  }

  #discard(stream: MediaStream): void {
    this.#pending.delete(stream);
    stopStream(stream);
  }

  #set(change: Partial<HevcShareState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changes.notify();
  }
}

function sentPicture(quality: ScreenShareQuality): SentPicture {
  const { width, height } = resolutionOf(quality);
  return { width, height, frameRate: quality.frameRate, bitrate: quality.maxBitrate };
}

function stopStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
