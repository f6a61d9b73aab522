import { nowMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { meshDevice, type MeshDevice } from '#src/core/native/bluetooth-mesh.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  NOTHING_SAID,
  parseMeshMessage,
  parseMeshPeers,
  withMeshMessage,
  withoutMeshMessage,
  type MeshPeer,
  type MeshRooms,
} from './fold-mesh-messages.ts';
import { anonymousName } from './mesh-identity.ts';

const NOT_REACHED = messageDescriptor({
  id: 'meshPage.notReached',
  defaultMessage: "Bluetooth doesn't answer. Check that it is switched on, then try again.",
});

/** The user's settings. */
export interface MeshWishes {
  readonly enabled: boolean;
  /** Hides the account's name from people nearby. */
  readonly incognito: boolean;
  readonly profileName: string;
}

export interface MeshState extends MeshWishes, MeshRooms {
  /** Whether it is still unknown if the device supports the mesh. */
  readonly probing: boolean;
  readonly available: boolean;
  readonly started: boolean;
  /** The id of this device's radio. It is kept while the radio is stopped. */
  readonly myPeerID: string | null;
  readonly myNickname: string;
  readonly peers: readonly MeshPeer[];
  /** Why the radio did not start. */
  readonly error: string | null;
}

const NOBODY_NEAR = { ...NOTHING_SAID, myPeerID: null, peers: [], error: null };

/** Used until the radio's id is known, which distinguishes anonymous users. */
const NAMELESS = 'anon';

/**
 * The conversations with people in range. They are lost when the page is closed, because nothing is stored or sent to
 * relays.
 */
export function createMeshRadio({ calls, listen }: MeshDevice) {
  let state: MeshState = {
    ...NOBODY_NEAR,
    enabled: false,
    incognito: true,
    profileName: '',
    probing: true,
    available: false,
    started: false,
    myNickname: NAMELESS,
  };
  /**
   * Whether the radio may be using the account's name. Initially true, because it may have been started before this
   * page.
   */
  let usesAccountName = true;
  const changes = new Listeners();
  const update = (change: Partial<MeshState>) => {
    const next = { ...state, ...change };
    state = { ...next, myNickname: nicknameFor(next) };
    changes.notify();
  };

  /** Changes of the radio run one after another: a start that is overtaken by a stop would leave it on. */
  let turn: Promise<unknown> = Promise.resolve();
  const inTurn = (act: () => Promise<void>): Promise<void> => {
    const done = turn.then(act);
    turn = done.catch(() => {});
    return done;
  };

  const introduce = async () => {
    const { incognito, myNickname } = state;
    usesAccountName ||= !incognito;
    await calls.setNickname({ nickname: myNickname });
    usesAccountName = !incognito;
  };
  const halt = async () => {
    try {
      await calls.stop();
    } finally {
      update({ started: false, error: null });
    }
  };
  const introduceAgain = async () => {
    try {
      await introduce();
    } catch (error) {
      if (!state.incognito || !usesAccountName) return;
      // Stopping the radio is better than revealing a name that should be hidden.
      await halt().catch(() => {});
      update({ error: reasonOr(error, translate(NOT_REACHED)) });
    }
  };
  const begin = async () => {
    update({ error: null });
    try {
      await introduce();
      const { peerID } = await calls.start();
      update({ started: true, myPeerID: peerID });
    } catch (error) {
      return update({ error: reasonOr(error, translate(NOT_REACHED)) });
    }
    await introduceAgain();
    const peers = parseMeshPeers(await calls.getPeers().catch(() => undefined));
    if (peers) update({ peers });
  };
  /** Brings the radio into the state that the settings currently ask for. */
  const follow = () =>
    inTurn(async () => {
      const { available, enabled, started } = state;
      if (started) await (enabled ? introduceAgain() : halt().catch(() => {}));
      else if (available && enabled) await begin();
    });

  const take = (data: unknown) => {
    const message = parseMeshMessage(data);
    if (!message) return;
    const { isPrivate = false, senderPeerID = null } = message;
    // Messages from this device are already shown, and nobody else may write in its name.
    const isOwn = senderPeerID !== null && senderPeerID === state.myPeerID;
    if (isOwn || (isPrivate && senderPeerID === null)) return;
    update(withMeshMessage(state, message, isPrivate ? senderPeerID : null, nowMs()));
  };

  const deliver = async (text: string, peer?: MeshPeer) => {
    const content = text.trim();
    if (!content) return;
    const id = crypto.randomUUID().toUpperCase();
    const { myNickname: sender, myPeerID: senderPeerID } = state;
    const echo = { id: peer ? id : `LOCAL-${id}`, sender, content, timestamp: nowMs(), senderPeerID };
    update(withMeshMessage(state, echo, peer?.peerID ?? null, nowMs()));
    try {
      // Messages contain the device's name, which may be changing right now.
      await turn;
      if (!state.started) throw new Error(translate(NOT_REACHED));
      await (peer ? calls.sendPrivateMessage({ content, ...peer, messageID: id }) : calls.sendMessage({ content }));
    } catch (error) {
      update(withoutMeshMessage(state, echo.id));
      throw new Error(reasonOr(error, translate(NOT_REACHED)), { cause: error });
    }
  };

  return {
    read: () => state,
    subscribe: (listener: () => void): Release => changes.subscribe(listener),

    /** Checks whether the device supports the mesh, and receives from people nearby. */
    watch(): Release {
      let isStopped = false;
      const releases: Release[] = [];
      const probe = async () => {
        const { available } = await calls.isAvailable().catch(() => ({ available: false }));
        if (isStopped) return;
        if (available) {
          releases.push(
            listen('message', take),
            listen('peers', (data) => {
              const peers = parseMeshPeers(data);
              if (peers) update({ peers });
            }),
          );
        }
        update({ available, probing: false });
        await follow();
      };
      void probe();
      return () => {
        isStopped = true;
        for (const release of releases) release();
      };
    },

    want(wishes: Partial<MeshWishes>): void {
      const names = Object.keys(wishes) as (keyof MeshWishes)[];
      if (names.every((name) => wishes[name] === state[name])) return;
      update(wishes);
      void follow();
    },

    /** Tries again after a failure. */
    start: follow,

    /** Call it before the account logs out. Deletes all messages, and stops using the account's name. */
    async leave(): Promise<void> {
      update({ ...NOBODY_NEAR, enabled: false });
      await follow();
      update(NOBODY_NEAR);
    },

    /** Both reject when the radio refuses. The message is then removed from the conversation. */
    send: (text: string): Promise<void> => deliver(text),
    sendPrivate: (peer: MeshPeer, text: string): Promise<void> => deliver(text, peer),
  };
}

const nicknameFor = ({ incognito, myPeerID, profileName }: MeshState): string => {
  if (!incognito && profileName) return profileName;
  return myPeerID ? anonymousName(myPeerID) : NAMELESS;
};

export const meshRadio = createMeshRadio(meshDevice);
