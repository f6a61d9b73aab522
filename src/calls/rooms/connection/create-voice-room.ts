import { AudioPresets, type BaseKeyProvider, Room, type RoomOptions, VideoPresets } from 'livekit-client';
import { useState } from 'react';
import { micConstraints, preferredCameraId, speakerSinkOptions } from '#src/core/voice-preferences.ts';

export type VoiceRoom =
  | { readonly room: Room; readonly worker: Worker; readonly error?: undefined }
  /** Encryption can't start here, and nothing is sent in the clear. */
  | { readonly room?: undefined; readonly worker?: undefined; readonly error: unknown };

/** A room whose frames are encrypted. Whoever makes it turns encryption on before it connects, and ends the worker. */
export function createVoiceRoom(keyProvider: BaseKeyProvider): VoiceRoom {
  let worker: Worker | undefined;
  try {
    worker = new Worker(new URL('./frame-cipher.worker.ts', import.meta.url), { type: 'module', name: 'frame cipher' });
    const { publishDefaults, ...options } = roomOptions();
    const room = new Room({
      ...options,
      publishDefaults: { ...publishDefaults, screenShareEncoding: VideoPresets.h1080.encoding },
      encryption: { keyProvider, worker },
    });
    return { room, worker };
  } catch (error) {
    worker?.terminate();
    console.error('voice: E2EE worker failed to start', error);
    return { error };
  }
}

/** For rooms without encryption of their own. The same object for as long as the component is there. */
export function useVoiceRoomOptions(): RoomOptions {
  const [options] = useState(roomOptions);
  return options;
}

function roomOptions(): RoomOptions {
  const cameraId = preferredCameraId();
  const audioOutput = speakerSinkOptions();
  return {
    adaptiveStream: true,
    dynacast: true,
    webAudioMix: true,
    // It would also leave for a link that opens another program, such as a mail address.
    disconnectOnPageLeave: false,
    // The client would add a filter of its own, whatever the person has chosen.
    audioCaptureDefaults: { ...micConstraints(), voiceIsolation: false },
    ...(audioOutput && { audioOutput }),
    videoCaptureDefaults: { ...(cameraId && { deviceId: cameraId }), resolution: VideoPresets.h720.resolution },
    publishDefaults: {
      audioPreset: AudioPresets.musicHighQuality,
      red: true,
      dtx: true,
      forceStereo: false,
      videoSimulcastLayers: [VideoPresets.h180, VideoPresets.h360, VideoPresets.h720],
    },
  };
}
