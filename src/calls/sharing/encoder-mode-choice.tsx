// On Linux, the desktop shell can have the browser encode video on the graphics card. Some of the drivers are faulty,
// so the user chooses.
import { useEffect, useState } from 'react';
import { getDesktopVideoEncoderMode, setDesktopVideoEncoderMode } from '#src/core/desktop/desktop-settings.ts';
import type { DesktopVideoEncoderMode, VideoEncoderMode } from '#src/core/desktop/types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Choice } from './choice.tsx';
import type { ScreenShareCodec } from './quality.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'screenShareQualityDialog.label.encoderMode', defaultMessage: 'Linux WebRTC encoder' },
  compatibility: {
    id: 'screenShareQualityDialog.encoder.compatibility',
    defaultMessage: 'Software compatibility: reliable encrypted H.264',
  },
  hardware: {
    id: 'screenShareQualityDialog.encoder.hardware',
    defaultMessage: 'Hardware acceleration: best with working VP8/VP9 drivers',
  },
  note: {
    id: 'screenShareQualityDialog.encoderNote',
    defaultMessage: 'This is process-wide and takes effect after restarting OSTREL.',
  },
  noteRestart: {
    id: 'screenShareQualityDialog.encoderNoteRestart',
    defaultMessage:
      'This is process-wide and takes effect after restarting OSTREL. Restart required for the selected mode.',
  },
  h264Blocked: {
    id: 'screenShareQualityDialog.h264Blocked',
    defaultMessage:
      'H.264 is blocked while hardware mode is active because this driver sent black encrypted frames. Select software compatibility and restart OSTREL first.',
  },
});

/** `undefined` when the shell offers no choice of encoder. */
export function useEncoderMode(): [DesktopVideoEncoderMode | undefined, (mode: VideoEncoderMode) => void] {
  const [mode, setMode] = useState<DesktopVideoEncoderMode>();
  const take = (found: DesktopVideoEncoderMode | null) => found && setMode(found);
  useEffect(() => {
    let isCancelled = false;
    void getDesktopVideoEncoderMode().then((found) => !isCancelled && found && setMode(found));
    return () => {
      isCancelled = true;
    };
  }, []);
  const choose = (wanted: VideoEncoderMode) => void setDesktopVideoEncoderMode(wanted).then(take);
  return [mode?.available ? mode : undefined, choose];
}

export const isH264Blocked = (mode: DesktopVideoEncoderMode | undefined, codec: ScreenShareCodec): boolean =>
  codec === 'h264' && mode?.active === 'hardware';

export interface EncoderModeChoiceProps {
  readonly mode: DesktopVideoEncoderMode | undefined;
  readonly codec: ScreenShareCodec;
  readonly onChange: (mode: VideoEncoderMode) => void;
}

export function EncoderModeChoice({ mode, codec, onChange }: EncoderModeChoiceProps) {
  const { formatMessage } = useAppIntl();
  if (!mode) return null;
  const { active, configured } = mode;
  const mustRestart = active !== undefined && active !== configured;
  return (
    <Choice
      label={formatMessage(MESSAGES.label)}
      value={configured ?? active ?? 'compatibility'}
      options={[
        { value: 'compatibility', label: formatMessage(MESSAGES.compatibility) },
        { value: 'hardware', label: formatMessage(MESSAGES.hardware) },
      ]}
      onChange={onChange}
    >
      <p>{formatMessage(mustRestart ? MESSAGES.noteRestart : MESSAGES.note)}</p>
      {isH264Blocked(mode, codec) && <ErrorLine>{formatMessage(MESSAGES.h264Blocked)}</ErrorLine>}
    </Choice>
  );
}
