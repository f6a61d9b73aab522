import { type BaseKeyProvider, DisconnectReason, type Room } from 'livekit-client';
import { useEffect, useEffectEvent, useState } from 'react';
import { translate } from '#src/i18n/translate.ts';
import { createVoiceRoom } from './create-voice-room.ts';

const UNAVAILABLE = {
  id: 'persistentVoiceRoom.encryptionUnavailable',
  defaultMessage: 'Voice encryption couldn’t start in this browser. Reload to update, then rejoin.',
};

interface EncryptedRoom<Keys> {
  /** The `id` for which the room was created. */
  readonly id: string;
  readonly room: Room;
  readonly keys: Keys;
}

interface OpenedRoom<Keys> extends EncryptedRoom<Keys> {
  readonly worker: Worker;
}

interface RoomAttempt<Keys> {
  readonly encrypted: EncryptedRoom<Keys> | undefined;
  /** The error of the last attempt, if it failed. */
  readonly error: unknown;
}

/**
 * Creates a room with encryption enabled before anything can connect it, so that nothing is ever sent unencrypted. If
 * `id` changes, the previous room is kept until the next is ready; `undefined` creates none.
 */
export function useEncryptedRoom<Keys extends BaseKeyProvider>(
  id: string | undefined,
  makeKeys: () => Promise<Keys>,
): RoomAttempt<Keys> {
  const [opened, setOpened] = useState<OpenedRoom<Keys>>();
  const [error, setError] = useState<unknown>();
  const make = useEffectEvent(makeKeys);
  useEffect(() => {
    if (id === undefined) return undefined;
    let isWanted = true;
    make()
      .then((keys) => openRoom(id, keys))
      .then(
        (made) => {
          if (!isWanted) return made.worker.terminate();
          setOpened(made);
          setError(undefined);
        },
        (failure: unknown) => {
          if (isWanted) setError(failure);
        },
      );
    return () => {
      isWanted = false;
    };
  }, [id]);
  const worker = opened?.worker;
  useEffect(() => () => worker?.terminate(), [worker]);
  return { encrypted: opened, error };
}

async function openRoom<Keys extends BaseKeyProvider>(id: string, keys: Keys): Promise<OpenedRoom<Keys>> {
  const { error, room, worker } = createVoiceRoom(keys);
  if (!room) throw error instanceof Error ? error : new Error(translate(UNAVAILABLE));
  try {
    await room.setE2EEEnabled(true);
  } catch (cause) {
    worker.terminate();
    throw new Error(translate(UNAVAILABLE), { cause });
  }
  return { id, room, keys, worker };
}

/** Logs why a call has ended, for diagnosis. */
export function logCallEnd(kind: string, reason: DisconnectReason | undefined): void {
  if (reason === undefined || reason === DisconnectReason.CLIENT_INITIATED) return;
  console.warn(`${kind} disconnected`, DisconnectReason[reason]);
}
