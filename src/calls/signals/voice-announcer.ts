import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowMs, sleep, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import { translate } from '#src/i18n/translate.ts';
import { hurryGroupWraps } from '#src/community/sync/wire/watch-group-wraps.ts';
import type { BrokerOrigin, MediaIdentity } from '../types.ts';
import {
  holdVoiceEntries,
  type PresenceState,
  VOICE_PRESENCE_KIND,
  voicePresenceTags,
  voiceReactionTag,
} from './presence.ts';
import { prepareVoiceSignal, publishVoiceSignal, type VoicePlace } from './publish-voice-signal.ts';
import { onVoiceJoin, onVoiceLeave, voicePresenceMapFor } from './voice-events.ts';

const ANNOUNCE_FAILED = {
  id: 'useVoice.h265AnnounceFailed',
  defaultMessage: 'Could not announce the H.265 publisher identity to a community relay.',
};

const ANNOUNCE_MS = 30_000;
const LONGEST_ECHO_MS = 1_500;
/** A page may not be subscribed at this moment, and relays don't store these signals. */
const AGAIN_AFTER_MS = 3_000;

/** For signers that answer slowly or not at all, and while no relay can be reached. */
const LONGEST_CONNECT_WAIT_MS = 10_000;
const MAX_CONNECTIONS = 8;

/** Varies by device, so that relays don't receive all signals at once. */
const nextAnnounceMs = (): number => ANNOUNCE_MS * (0.8 + 0.2 * Math.random());

interface Connection {
  readonly place: VoicePlace;
  readonly identity: MediaIdentity;
  readonly broker: BrokerOrigin;
}

/** Otherwise, members who miss the signal would see the user in the call for another minute and a half. */
async function announceLeaving(place: VoicePlace): Promise<void> {
  const send = await prepareVoiceSignal(place, VOICE_PRESENCE_KIND, 'left', []);
  setTimeout(() => void send(), AGAIN_AFTER_MS);
  await send();
}

/** Announces again and again that the user is in the call, and how they take part. */
export class VoiceAnnouncer {
  #connection: Connection | undefined;
  /** Each is aborted once a relay has accepted an announcement of the connection. */
  readonly #accepted = new BoundedMap<MediaIdentity, AbortController>(MAX_CONNECTIONS);
  /** How many announcements are being signed or sent. */
  #running = 0;
  #tookMs = 0;
  #state: PresenceState = {
    hand: false,
    recording: false,
    noRecord: false,
    muted: false,
    screen: false,
    camera: false,
    additionalIdentities: [],
  };

  /** Announces the user until the release function is called, which announces that they left. */
  start(connection: Connection): Release {
    const { place } = connection;
    this.#connection = connection;
    let echo: ReturnType<typeof setTimeout> | undefined;
    let again: ReturnType<typeof setTimeout> | undefined;
    let timer: ReturnType<typeof setTimeout>;
    const goOn = () => {
      this.#announceQuietly();
      timer = setTimeout(goOn, nextAnnounceMs());
    };
    const announceAgain = () => {
      clearTimeout(again);
      again = setTimeout(() => this.#announceQuietly(), AGAIN_AFTER_MS);
    };
    /**
     * Waits for a random time, so that members don't all answer at the same moment. A slow signer also gets a pause after
     * each announcement, because any member can cause these as often as they like.
     */
    const announceSoon = () => {
      echo ??= setTimeout(
        () => {
          echo = undefined;
          if (this.#running > 0) return;
          this.#announceQuietly();
          announceAgain();
        },
        Math.random() * LONGEST_ECHO_MS + this.#tookMs,
      );
    };
    const releases = [
      // A member who has just joined doesn't know anybody yet.
      onVoiceJoin(place.channel.current.group.pk, (author) => author !== place.user.pubkey && announceSoon()),
      // Another device of this user has left, which removed this one from everybody's list too.
      onVoiceLeave(place.channel.current.group.pk, (author) => author === place.user.pubkey && this.#announceQuietly()),
      // After some time without relays, nobody counts as present any more.
      onRelaySocketOpen((url) => place.community.relays.some((relay) => relay === url) && announceSoon()),
    ];
    const leave = () => void announceLeaving(place).catch(() => {});
    addEventListener('pagehide', leave);
    for (const url of place.community.relays) hurryGroupWraps(place.pool, url);
    goOn();
    announceAgain();
    return () => {
      clearTimeout(timer);
      clearTimeout(again);
      clearTimeout(echo);
      for (const release of releases) release();
      removeEventListener('pagehide', leave);
      if (this.#connection === connection) this.#connection = undefined;
      leave();
    };
  }

  /** Announces a change at once. */
  update(change: Partial<PresenceState>): void {
    const next = { ...this.#state, ...change };
    if (JSON.stringify(next) === JSON.stringify(this.#state)) return;
    this.#state = next;
    this.#announceQuietly();
  }

  /**
   * Resolves when a relay has accepted the announcement of this connection, or after some seconds. Whoever claims a
   * connection first owns it, so it should only appear in the media room after that.
   */
  readonly whenAnnounced = (identity: MediaIdentity): Promise<void> =>
    sleep(LONGEST_CONNECT_WAIT_MS, this.#acceptanceOf(identity).signal);

  readonly sendReaction = (emoji: string): void => this.#announceQuietly(voiceReactionTag(emoji, crypto.randomUUID()));

  /** Sets the user's connections that only carry a shared screen. Rejects if no relay accepted the announcement. */
  readonly announceAdditionalIdentities = async (identities: readonly MediaIdentity[]): Promise<void> => {
    this.#state = { ...this.#state, additionalIdentities: identities };
    if (!this.#connection) return;
    const isHeard = await this.#announce();
    if (!isHeard && identities.length > 0) throw new Error(translate(ANNOUNCE_FAILED));
  };

  /** Resolves to whether a relay accepted the announcement. */
  readonly announceRecording = async (isOn: boolean): Promise<boolean> => {
    this.#state = { ...this.#state, recording: isOn };
    return this.#announce().catch(() => false);
  };

  #acceptanceOf(identity: MediaIdentity): AbortController {
    return this.#accepted.recall(identity, () => new AbortController());
  }

  async #announce(reaction?: string[]): Promise<boolean> {
    const startMs = steadyMs();
    this.#running++;
    try {
      return await this.#publish(reaction);
    } finally {
      this.#running--;
      this.#tookMs = steadyMs() - startMs;
    }
  }

  async #publish(reaction?: string[]): Promise<boolean> {
    if (!this.#connection) return false;
    const { broker, identity, place } = this.#connection;
    const tags = voicePresenceTags('joined', identity, broker, this.#state);
    const isHeard = await publishVoiceSignal(
      place,
      VOICE_PRESENCE_KIND,
      'joined',
      reaction ? [...tags, reaction] : tags,
    );
    // No relay can be reached, so the others' signals don't arrive either. The call itself doesn't need relays and goes
    // on.
    if (isHeard) this.#acceptanceOf(identity).abort();
    else holdVoiceEntries(voicePresenceMapFor(place.channel.current.group.pk), nowMs());
    return isHeard;
  }

  /** A lost signal is repeated with the next announcement. */
  #announceQuietly(reaction?: string[]): void {
    this.#announce(reaction).catch(() => {});
  }
}
