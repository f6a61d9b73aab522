import { AudioPresets, type BaseKeyProvider, Room, type RoomOptions, VideoPresets } from 'livekit-client';
import { useState } from 'react';
import { micConstraints, preferredCameraId, speakerSinkOptions } from '#src/core/voice-preferences.ts';

export type VoiceRoom =
  | { readonly room: Room; readonly worker: Worker; readonly error?: undefined }
  /** Encryption isn't available, and nothing may be sent unencrypted. */
  | { readonly room?: undefined; readonly worker?: undefined; readonly error: unknown };

/**
 * Creates a room with encrypted frames. The caller must enable encryption before connecting, and terminate the worker.
 */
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

/** Options for rooms without end-to-end encryption. Returns the same object while the component is mounted. */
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
    // Otherwise the client would also disconnect on links that open another app, such as `mailto:`.
    disconnectOnPageLeave: false,
    // Without this, the client would add its own filter, ignoring the user's settings.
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
