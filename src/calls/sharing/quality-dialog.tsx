import { MonitorUp, RotateCcw } from 'lucide-react';
import type { LocalParticipant } from 'livekit-client';
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import type { HevcScreenShareStatus } from '#src/core/desktop/types.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Switch } from '#src/shell/ui/inputs/switch.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Choice } from './choice.tsx';
import { availableScreenShareCodecs, codecUnavailableReason, fitCodecToAvailable } from './codecs.ts';
import { EncoderModeChoice, isH264Blocked, useEncoderMode } from './encoder-mode-choice.tsx';
import { halfLayerBitrate } from './publish-options.ts';
import {
  DEFAULT_SCREEN_SHARE_QUALITY,
  MAX_BITRATE,
  megabits,
  MIN_BITRATE,
  sanitizeScreenShareQuality,
  SCREEN_SHARE_CODECS,
  SCREEN_SHARE_DELIVERY_MODES,
  SCREEN_SHARE_FRAME_RATES,
  SCREEN_SHARE_RESOLUTIONS,
  type ScreenShareQuality,
} from './quality.ts';
import { readLocalShareStats } from './share-stats.ts';
import { formatNativeSenderStats, formatSenderStats, mbps } from './stats-texts.ts';
import { loadScreenShareQuality } from './stored-quality.ts';
import { useEachSecond } from './use-each-second.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'screenShareQualityDialog.title', defaultMessage: 'Screen share quality' },
  heading: { id: 'screenShareQualityDialog.heading', defaultMessage: 'screen share quality' },
  description: {
    id: 'screenShareQualityDialog.description',
    defaultMessage:
      'Choose capture and encoder limits. Full quality prevents viewers from being assigned a smaller spatial layer.',
  },
  fps: { id: 'screenShareQualityDialog.fps', defaultMessage: '{fps} FPS' },
  resetDefaults: { id: 'screenShareQualityDialog.resetDefaults', defaultMessage: 'Reset defaults' },
  apply: { id: 'screenShareQualityDialog.apply', defaultMessage: 'Apply' },
  shareScreen: { id: 'screenShareQualityDialog.shareScreen', defaultMessage: 'Share screen' },
});
const LABELS = messageDescriptorMap({
  resolution: { id: 'screenShareQualityDialog.label.resolution', defaultMessage: 'Resolution' },
  frameRate: { id: 'screenShareQualityDialog.label.frameRate', defaultMessage: 'Frame rate' },
  codec: { id: 'screenShareQualityDialog.label.codec', defaultMessage: 'Encoder codec' },
  delivery: { id: 'screenShareQualityDialog.label.delivery', defaultMessage: 'Delivery mode' },
  bitrate: { id: 'screenShareQualityDialog.label.bitrate', defaultMessage: 'Maximum bitrate (Mbps)' },
  audio: { id: 'screenShareQualityDialog.label.audio', defaultMessage: 'Share audio' },
});
const NOTES = messageDescriptorMap({
  codecUnavailable: {
    id: 'screenShareQualityDialog.codecUnavailable',
    defaultMessage: '{codec}: {description} (unavailable: {reason})',
  },
  hevcCustom: {
    id: 'screenShareQualityDialog.hevcCustom',
    defaultMessage:
      'The Linux desktop uses FFmpeg with VA-API and publishes one end-to-end encrypted HEVC layer. Every viewer still needs H.265 decoding and an updated OSTREL client.',
  },
  hevcHardware: {
    id: 'screenShareQualityDialog.hevcHardware',
    defaultMessage:
      'HEVC requires hardware encoding here and H.265 decoding on every viewer. Tavrine calls cannot provide a VP8 fallback for an end-to-end encrypted HEVC track.',
  },
  h264Note: {
    id: 'screenShareQualityDialog.h264Note',
    defaultMessage:
      'Encrypted H.264 uses fragmentable packetization on every desktop. On Linux, software compatibility mode avoids Mesa drivers that produced undecodable encrypted keyframes.',
  },
  estimate: {
    id: 'screenShareQualityDialog.estimate',
    defaultMessage:
      'Estimated maximum encoder output: {mbps} Mbps. This is a ceiling; static content usually needs less.',
  },
  audioNote: {
    id: 'screenShareQualityDialog.audioNote',
    defaultMessage:
      'Capture sound from the shared screen or window. If a share fails with “Could not start audio source,” turn this off and try again.',
  },
});
const RUNNING = messageDescriptorMap({
  activeSender: { id: 'screenShareQualityDialog.activeSender', defaultMessage: 'Active sender' },
  activeNativeSender: { id: 'screenShareQualityDialog.activeNativeSender', defaultMessage: 'Active native sender' },
  publisherError: { id: 'screenShareQualityDialog.publisherError', defaultMessage: 'H.265 publisher: {error}' },
});

export interface ScreenShareQualityDialogProps {
  readonly open: boolean;
  /** Whether a screen is being shared. */
  readonly active: boolean;
  readonly participant: LocalParticipant;
  readonly endToEndEncrypted: boolean;
  /** Whether the desktop shell can encode H.265 itself. */
  readonly customHevcAvailable: boolean;
  readonly nativeHevcStatus?: HevcScreenShareStatus | undefined;
  readonly onOpenChange: (isOpen: boolean) => void;
  /** The caller stores the quality once sharing has worked. */
  readonly onConfirm: (quality: ScreenShareQuality) => void;
}

export function ScreenShareQualityDialog({ open, ...props }: ScreenShareQualityDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Dialog open={open} onOpenChange={props.onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)}>
        <ChromeDialogHeader
          icon={<MonitorUp />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.description)}
        />
        <QualityForm {...props} />
      </ChromeDialogContent>
    </Dialog>
  );
}

/** Starts with the quality chosen last each time the dialog opens. */
function QualityForm({
  active,
  participant,
  endToEndEncrypted,
  customHevcAvailable,
  nativeHevcStatus,
  onOpenChange,
  onConfirm,
}: Omit<ScreenShareQualityDialogProps, 'open'>) {
  const { formatMessage } = useAppIntl();
  const available = availableScreenShareCodecs({ endToEndEncrypted, customHevc: customHevcAvailable });
  const [form, setForm] = useState(() => fitCodecToAvailable(loadScreenShareQuality(), available));
  const [bitrate, setBitrate] = useState(() => megabits(form.maxBitrate));
  const [encoderMode, chooseEncoderMode] = useEncoderMode();
  const change = (changed: Partial<ScreenShareQuality>) => setForm({ ...form, ...changed });

  const entered = sanitizeScreenShareQuality({ ...form, maxBitrate: Number(bitrate) * 1_000_000 });
  const fitted = fitCodecToAvailable(entered, available);
  // The shell sends a single layer.
  const isByShell = fitted.codec === 'h265' && customHevcAvailable;
  const result: ScreenShareQuality = isByShell ? { ...fitted, delivery: 'full' } : fitted;
  const estimate = result.maxBitrate + (result.delivery === 'adaptive' ? halfLayerBitrate(result.maxBitrate) : 0);
  const isBlocked = isH264Blocked(encoderMode, result.codec);

  const submit = (event: FormEvent) => {
    event.preventDefault();
    // React events bubble from the dialog to the forms of the call that renders it.
    event.stopPropagation();
    if (isBlocked) return;
    onOpenChange(false);
    onConfirm(result);
  };

  return (
    <form noValidate className="grid grid-cols-1 gap-3" onSubmit={submit}>
      <div className="grid gap-3 sm:grid-cols-2">
        <Choice
          label={formatMessage(LABELS.resolution)}
          value={form.resolution}
          options={SCREEN_SHARE_RESOLUTIONS.map(({ id, label, width, height }) => ({
            value: id,
            label: `${label} (${width}×${height})`,
          }))}
          onChange={(resolution) => change({ resolution })}
        />
        <Choice
          label={formatMessage(LABELS.frameRate)}
          value={`${form.frameRate}`}
          options={SCREEN_SHARE_FRAME_RATES.map((fps) => ({
            value: `${fps}` as const,
            label: formatMessage(MESSAGES.fps, { fps }),
          }))}
          onChange={(fps) => change({ frameRate: Number(fps) as ScreenShareQuality['frameRate'] })}
        />
      </div>
      <Choice
        label={formatMessage(LABELS.codec)}
        value={form.codec}
        options={SCREEN_SHARE_CODECS.map(({ id, label, description }) => {
          const text = formatMessage(description);
          if (available.has(id)) return { value: id, label: `${label}: ${text}` };
          const reason = codecUnavailableReason(id, { endToEndEncrypted });
          const values = { codec: label, description: text, reason };
          return { value: id, label: formatMessage(NOTES.codecUnavailable, values), disabled: true };
        })}
        onChange={(codec) => change({ codec })}
      >
        {form.codec === 'h265' && formatMessage(customHevcAvailable ? NOTES.hevcCustom : NOTES.hevcHardware)}
        {form.codec === 'h264' && formatMessage(NOTES.h264Note)}
      </Choice>
      <Choice
        label={formatMessage(LABELS.delivery)}
        value={result.delivery}
        options={SCREEN_SHARE_DELIVERY_MODES.map(({ id, label, description }) => ({
          value: id,
          label: `${formatMessage(label)}: ${formatMessage(description)}`,
          disabled: isByShell && id !== 'full',
        }))}
        onChange={(delivery) => change({ delivery })}
      />
      <EncoderModeChoice mode={encoderMode} codec={result.codec} onChange={chooseEncoderMode} />
      <BitrateField value={bitrate} onChange={setBitrate}>
        {formatMessage(NOTES.estimate, { mbps: mbps(estimate) })}
      </BitrateField>
      <AudioSwitch isOn={form.captureAudio} onChange={(captureAudio) => change({ captureAudio })} />
      <RunningShare active={active} participant={participant} nativeHevcStatus={nativeHevcStatus} />
      <ChromeDialogFooter>
        <IconButton
          label={formatMessage(MESSAGES.resetDefaults)}
          className="flex-none self-center"
          onClick={() => {
            setForm(DEFAULT_SCREEN_SHARE_QUALITY);
            setBitrate(megabits(DEFAULT_SCREEN_SHARE_QUALITY.maxBitrate));
          }}
        >
          <RotateCcw />
        </IconButton>
        <Button variant="ghost" onClick={() => onOpenChange(false)}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button
          type="submit"
          variant="primary"
          disabled={isBlocked}
          icon={!active && <MonitorUp className="size-4" />}
          aria-label={active ? undefined : formatMessage(MESSAGES.shareScreen)}
        >
          {formatMessage(active ? MESSAGES.apply : COMMON_MESSAGES.share)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}

interface BitrateFieldProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly children: ReactNode;
}

function BitrateField({ value, onChange, children }: BitrateFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{formatMessage(LABELS.bitrate)}</Label>
      <Input
        id={id}
        type="number"
        min={MIN_BITRATE / 1_000_000}
        max={MAX_BITRATE / 1_000_000}
        step={0.25}
        value={value}
        aria-describedby={`${id}-note`}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
      <p id={`${id}-note`} className="text-sm text-muted-foreground">
        {children}
      </p>
    </div>
  );
}

function AudioSwitch({ isOn, onChange }: { readonly isOn: boolean; readonly onChange: (isOn: boolean) => void }) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="flex items-start gap-3">
      <div className="grid flex-1 gap-1">
        <Label htmlFor={id}>{formatMessage(LABELS.audio)}</Label>
        <p id={`${id}-note`} className="text-sm text-muted-foreground">
          {formatMessage(NOTES.audioNote)}
        </p>
      </div>
      <Switch id={id} checked={isOn} onCheckedChange={onChange} aria-describedby={`${id}-note`} />
    </div>
  );
}

type RunningShareProps = Pick<ScreenShareQualityDialogProps, 'active' | 'participant' | 'nativeHevcStatus'>;

/** Statistics of the screen that this device is sending. */
function RunningShare({ active, participant, nativeHevcStatus: native }: RunningShareProps) {
  const intl = useAppIntl();
  const { formatMessage } = intl;
  const stats = useEachSecond(
    active,
    () => readLocalShareStats(participant),
    'failed to read screen-share sender stats',
  );
  return (
    <>
      {active && stats && <Report title={formatMessage(RUNNING.activeSender)} text={formatSenderStats(intl, stats)} />}
      {active && native?.active && (
        <Report title={formatMessage(RUNNING.activeNativeSender)} text={formatNativeSenderStats(intl, native)} />
      )}
      {native?.state === 'error' && native.error && (
        <ErrorLine>{formatMessage(RUNNING.publisherError, { error: native.error })}</ErrorLine>
      )}
    </>
  );
}

const Report = ({ title, text }: { readonly title: string; readonly text: string }) => (
  <div className="grid gap-1 text-sm">
    <span className="font-medium">{title}</span>
    <span className="num text-muted-foreground">{text}</span>
  </div>
);
