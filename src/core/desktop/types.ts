// What the desktop shell offers the page. Every member is optional, since older or smaller shells may lack any of them.
import type { Release } from '../contracts/release.ts';

export interface DesktopShellBridge {
  readonly isDesktop?: boolean;
  getInfo?(): Promise<{ platform: string }>;

  getLowMemoryMode?(): Promise<DesktopLowMemoryMode>;
  setLowMemoryMode?(enabled: boolean): Promise<DesktopLowMemoryMode>;
  getWebCacheSize?(): Promise<number>;
  clearWebCache?(): Promise<void>;
  getWebUpdateChannel?(): Promise<DesktopWebUpdateChannel>;
  setWebUpdateChannel?(channel: WebUpdateChannel): Promise<DesktopWebUpdateChannel>;
  getVideoEncoderMode?(): Promise<DesktopVideoEncoderMode>;
  setVideoEncoderMode?(mode: VideoEncoderMode): Promise<DesktopVideoEncoderMode>;
  getLaunchSettings?(): Promise<DesktopLaunchSettings>;
  setLaunchSettings?(settings: DesktopLaunchSettings): Promise<DesktopLaunchSettings>;
  relaunch?(): Promise<void>;

  onResume?(listener: () => void): Release;
  onWindowVisibility?(listener: (visible: boolean) => void): Release;
  onWindowHidden?(listener: () => void): Release;
  onWebUpdateReady?(listener: () => void): Release;
  isWebUpdatePending?(): Promise<boolean>;
  restartForWebUpdate?(): void;
  signalWebReady?(): void;
  registerDeepLinkHost?(host: string): void;
  onDeepLink?(listener: (path: string) => void): Release;
  requestAttention?(): void;
  setBadge?(count: number): void;

  getMicAccessStatus?(): Promise<string>;
  openMicPrivacySettings?(): Promise<boolean>;
  getScreenCaptureAccessStatus?(): Promise<string>;
  openScreenCapturePrivacySettings?(): Promise<boolean>;

  getSecretsStatus?(): Promise<DesktopSecretsStatus>;
  encryptSecret?(text: string): Promise<string>;
  decryptSecret?(ciphertext: string): Promise<string>;

  fetchImage?(url: string): Promise<{ data: Uint8Array<ArrayBuffer>; type: string }>;
  httpDate?(url: string): Promise<{ date?: string; age?: string }>;
  readonly sarvikDb?: { readonly available: boolean; call(method: string, args: unknown): Promise<unknown> };

  getHevcScreenShareCapability?(): Promise<HevcCapability>;
  startHevcScreenShare?(options: HevcScreenShareOptions): Promise<HevcScreenShareStatus>;
  stopHevcScreenShare?(): Promise<HevcScreenShareStatus>;
  getHevcScreenShareStatus?(): Promise<HevcScreenShareStatus>;
  onHevcScreenShareStatus?(listener: (status: HevcScreenShareStatus) => void): Release;

  getLinuxShareAudioSources?(): Promise<LinuxShareAudioSources>;
  startLinuxShareAudio?(selection: LinuxShareAudioSelection): Promise<boolean>;
  unmuteLinuxShareAudio?(): Promise<void>;
  stopLinuxShareAudio?(): Promise<void>;

  /**
   * The shell calls `handler` when a source to share is needed. It resolves to the source's id, or to null when the
   * user cancelled.
   */
  onPickScreenSource?(handler: () => Promise<string | null>): Release;
  getScreenSources?(): Promise<readonly ScreenSource[]>;

  configurePushToTalk?(binding: PushToTalkBinding | null): Promise<PushToTalkStatus>;
  setPushToTalkActive?(active: boolean): Promise<boolean>;
  openPushToTalkSystemSettings?(): Promise<boolean>;
  onPushToTalkState?(listener: (pressed: boolean) => void): Release;
  onPushToTalkStatus?(listener: (status: PushToTalkStatus) => void): Release;
}

export interface DesktopLowMemoryMode {
  readonly configured: boolean;
  readonly active: boolean;
  readonly restartRequired: boolean;
}

export type WebUpdateChannel = 'release' | 'latest' | 'off';
export interface DesktopWebUpdateChannel {
  readonly channel: WebUpdateChannel;
  /** An update is downloaded and waits for a restart. */
  readonly pending: boolean;
}

export type VideoEncoderMode = 'compatibility' | 'hardware';
export interface DesktopVideoEncoderMode {
  readonly configured: VideoEncoderMode;
  readonly active: VideoEncoderMode;
  /** Whether this machine offers a choice at all. */
  readonly available?: boolean;
}

export interface DesktopLaunchSettings {
  readonly openAtLogin: boolean;
  readonly openAsHidden: boolean;
  readonly supported?: boolean;
}

export interface DesktopSecretsStatus {
  readonly available: boolean;
  /** "basic_text" means that the store protects nothing. */
  readonly backend: string;
}

export interface HevcCapability {
  readonly available: boolean;
  readonly encoder: string | null;
  readonly backend: string | null;
  readonly device: string | null;
  readonly reason: string | null;
}

export interface HevcScreenShareOptions {
  readonly url: string;
  readonly token: string;
  readonly keyMaterial: string;
  readonly width: number;
  readonly height: number;
  readonly frameRate: number;
  readonly bitrate: number;
}

export interface HevcScreenShareStatus {
  /** "idle", "starting", "published", "error" and others. */
  readonly state: string;
  readonly active: boolean;
  readonly sessionId?: string;
  readonly encodedBytes?: number;
  readonly error?: string;
  readonly reason?: string;
  readonly backend?: string;
  readonly encoder?: string;
  readonly device?: string;
  readonly width?: number;
  readonly height?: number;
  readonly frameRate?: number;
  readonly bitrate?: number;
  readonly pipelineStage?: string;
  readonly framesReceived?: number;
  /** Frames that arrived faster than the encoder could take them. */
  readonly framesDropped?: number;
  readonly inputFrameRate?: number;
  /** Bits per second. */
  readonly encodedBitrate?: number;
}

export interface LinuxShareAudioSources {
  readonly supported: boolean;
  readonly reason: string | null;
  readonly sources: readonly { readonly id: string; readonly name: string }[];
}
export type LinuxShareAudioSelection =
  | { readonly mode: 'system' }
  | { readonly mode: 'applications'; readonly sourceIds: readonly string[] };

export interface ScreenSource {
  readonly id: string;
  readonly name: string;
  readonly thumbnail?: string;
  readonly appIcon?: string;
}

export interface PushToTalkBinding {
  readonly code: string;
  readonly label: string;
  readonly altKey: boolean;
  readonly ctrlKey: boolean;
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
}
export interface PushToTalkStatus {
  readonly supported: boolean;
  readonly backend: string | null;
  readonly bindingLabel: string | null;
  readonly reason?: string | null;
  readonly settingsAvailable?: boolean;
  readonly settingsHint?: string | null;
}
