import {
  ArrowDown,
  ArrowUp,
  Clapperboard,
  Image,
  Link,
  Mail,
  Music,
  Plus,
  TriangleAlert,
  Type,
  Wallet,
  X,
  type LucideIcon,
} from 'lucide-react';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { FieldUpload } from './field-upload.tsx';
import { mediaDoubt, WALLET_TICKERS, withUpload, type MediaAccept, type ProfileField } from './profile-fields.ts';

const MESSAGES = messageDescriptorMap({
  moveUp: { id: 'profileSettings.moveUp', defaultMessage: 'Move field up' },
  moveDown: { id: 'profileSettings.moveDown', defaultMessage: 'Move field down' },
  remove: { id: 'profileSettings.removeField', defaultMessage: 'Remove field' },
  ticker: { id: 'profileSettings.ticker', defaultMessage: 'Ticker' },
  label: { id: 'profileSettings.label', defaultMessage: 'Label' },
  address: { id: 'profileSettings.address', defaultMessage: 'Address' },
  valueOrUrl: { id: 'profileSettings.valueOrUrl', defaultMessage: 'Value or URL' },
  uploadPlaceholder: {
    id: 'profileSettings.uploadPlaceholder',
    defaultMessage: 'Upload file or paste direct file link',
  },
});

const DOUBTS = {
  'audio/*': messageDescriptorMap({
    mismatch: {
      id: 'profileSettings.mediaWarning.audioMismatch',
      defaultMessage:
        'This URL doesn’t point to an audio file. Upload an audio file or use a direct link ending in .mp3, .ogg, .wav, etc.',
    },
    unknown: {
      id: 'profileSettings.mediaWarning.audioUnknown',
      defaultMessage:
        'This URL may not work as an audio player. For best results, upload a file using the button or paste a direct link to an audio file.',
    },
  }),
  'image/*': messageDescriptorMap({
    mismatch: {
      id: 'profileSettings.mediaWarning.imageMismatch',
      defaultMessage:
        'This URL doesn’t point to an image. Upload an image or use a direct link ending in .jpg, .png, .webp, etc.',
    },
    unknown: {
      id: 'profileSettings.mediaWarning.imageUnknown',
      defaultMessage:
        'This URL may not display as an image. For best results, upload a file using the button or paste a direct link to an image file.',
    },
  }),
  'video/*': messageDescriptorMap({
    mismatch: {
      id: 'profileSettings.mediaWarning.videoMismatch',
      defaultMessage:
        'This URL doesn’t point to a video. Upload a video or use a direct link ending in .mp4, .webm, .mov, etc.',
    },
    unknown: {
      id: 'profileSettings.mediaWarning.videoUnknown',
      defaultMessage:
        'This URL may not display as a video. For best results, upload a file using the button or paste a direct link to a video file.',
    },
  }),
};

const PRESET_LABELS = messageDescriptorMap({
  music: { id: 'profileSettings.preset.music.label', defaultMessage: 'Music' },
  photo: { id: 'profileSettings.preset.photo.label', defaultMessage: 'Photo' },
  video: { id: 'profileSettings.preset.video.label', defaultMessage: 'Video' },
  email: { id: 'profileSettings.preset.email.label', defaultMessage: 'Email' },
  wallet: { id: 'profileSettings.preset.wallet.label', defaultMessage: 'Wallet' },
  link: { id: 'profileSettings.preset.link.label', defaultMessage: 'Link' },
  custom: { id: 'profileSettings.preset.custom.label', defaultMessage: 'Custom' },
});
const PRESET_DESCRIPTIONS = messageDescriptorMap({
  music: { id: 'profileSettings.preset.music.description', defaultMessage: 'Upload a song or audio clip' },
  photo: { id: 'profileSettings.preset.photo.description', defaultMessage: 'Upload an image' },
  video: { id: 'profileSettings.preset.video.description', defaultMessage: 'Upload a video clip' },
  email: { id: 'profileSettings.preset.email.description', defaultMessage: 'Contact email address' },
  wallet: { id: 'profileSettings.preset.wallet.description', defaultMessage: 'Cryptocurrency wallet address' },
  link: { id: 'profileSettings.preset.link.description', defaultMessage: 'Link to any website or profile' },
  custom: { id: 'profileSettings.preset.custom.description', defaultMessage: 'Create any custom field' },
});
const PLACEHOLDERS = messageDescriptorMap({
  music: {
    id: 'profileSettings.preset.music.placeholder',
    defaultMessage: 'Upload audio or paste direct file link',
  },
  photo: {
    id: 'profileSettings.preset.photo.placeholder',
    defaultMessage: 'Upload image or paste direct file link',
  },
  video: {
    id: 'profileSettings.preset.video.placeholder',
    defaultMessage: 'Upload video or paste direct file link',
  },
});

interface FieldPreset {
  readonly id: keyof typeof PRESET_LABELS;
  readonly icon: LucideIcon;
  /** The label of the new field. If empty, the user enters one. */
  readonly label: string;
  readonly type: ProfileField['type'];
  readonly accept?: MediaAccept;
  readonly placeholder?: MessageDescriptor;
}

const PROFILE_FIELD_PRESETS: readonly FieldPreset[] = [
  { id: 'music', icon: Music, label: '🎶', type: 'media', accept: 'audio/*', placeholder: PLACEHOLDERS.music },
  { id: 'photo', icon: Image, label: '📸', type: 'media', accept: 'image/*', placeholder: PLACEHOLDERS.photo },
  { id: 'video', icon: Clapperboard, label: '🎬', type: 'media', accept: 'video/*', placeholder: PLACEHOLDERS.video },
  { id: 'email', icon: Mail, label: 'Email', type: 'text' },
  { id: 'wallet', icon: Wallet, label: '$BTC', type: 'wallet' },
  { id: 'link', icon: Link, label: '', type: 'text' },
  { id: 'custom', icon: Type, label: '', type: 'text' },
];

interface ProfileFieldRowsProps {
  readonly fields: readonly ProfileField[];
  /** Called with a function that changes the current fields, because they may have changed during an upload. */
  readonly onEdit: (edit: (fields: readonly ProfileField[]) => readonly ProfileField[]) => void;
}

/** The custom fields of the profile, and buttons to add common kinds of fields. */
export function ProfileFieldRows({ fields, onEdit }: ProfileFieldRowsProps) {
  const { formatMessage } = useAppIntl();
  const swap = (index: number, other: number) =>
    onEdit((rows) => {
      const [field, neighbour] = [rows[index], rows[other]];
      return field && neighbour ? rows.with(index, neighbour).with(other, field) : rows;
    });
  const change = (index: number, part: Partial<ProfileField>) =>
    onEdit((rows) => rows.map((field, at) => (at === index ? { ...field, ...part } : field)));
  const add = ({ label, type, accept, placeholder }: FieldPreset) =>
    onEdit((rows) => [
      ...rows,
      { label, value: '', type, accept, placeholder: placeholder && formatMessage(placeholder) },
    ]);
  return (
    <>
      {fields.map((field, index) => (
        <ProfileFieldRow
          // Rows have no identity or state of their own, so the index is sufficient.
          key={index}
          field={field}
          canMoveUp={index > 0}
          canMoveDown={index < fields.length - 1}
          onMove={(by) => swap(index, index + by)}
          onChange={(part) => change(index, part)}
          onUploaded={(url) => onEdit((rows) => withUpload(rows, index, field, url))}
          onRemove={() => onEdit((rows) => rows.toSpliced(index, 1))}
        />
      ))}
      <SettingsRow>
        <div className="flex flex-wrap gap-2">
          {PROFILE_FIELD_PRESETS.map((preset) => (
            <Button
              key={preset.id}
              size="small"
              icon={<Plus aria-hidden className="size-3.5" />}
              data-tip={formatMessage(PRESET_DESCRIPTIONS[preset.id])}
              onClick={() => add(preset)}
            >
              <preset.icon aria-hidden className="size-3.5" />
              {formatMessage(PRESET_LABELS[preset.id])}
            </Button>
          ))}
        </div>
      </SettingsRow>
    </>
  );
}

interface ProfileFieldRowProps {
  readonly field: ProfileField;
  readonly canMoveUp: boolean;
  readonly canMoveDown: boolean;
  readonly onMove: (by: -1 | 1) => void;
  readonly onChange: (part: Partial<ProfileField>) => void;
  readonly onUploaded: (url: string) => void;
  readonly onRemove: () => void;
}

function ProfileFieldRow({ field, onMove, onChange, onUploaded, onRemove, ...props }: ProfileFieldRowProps) {
  const { formatMessage } = useAppIntl();
  const { label, value, type, accept } = field;
  const doubt = type === 'media' ? mediaDoubt(value, accept) : undefined;
  const valueHint = {
    wallet: formatMessage(MESSAGES.address),
    media: field.placeholder ?? formatMessage(MESSAGES.uploadPlaceholder),
    text: formatMessage(MESSAGES.valueOrUrl),
  }[type];
  return (
    <SettingsRow>
      <div className="flex min-w-0 flex-1 items-start gap-2">
        <div className="flex flex-col">
          <MoveButton
            icon={ArrowUp}
            label={formatMessage(MESSAGES.moveUp)}
            disabled={!props.canMoveUp}
            onClick={() => onMove(-1)}
          />
          <MoveButton
            icon={ArrowDown}
            label={formatMessage(MESSAGES.moveDown)}
            disabled={!props.canMoveDown}
            onClick={() => onMove(1)}
          />
        </div>
        <div className="grid min-w-0 flex-1 gap-2 sm:grid-cols-[8rem_1fr]">
          {type === 'wallet' ? (
            <Select value={label} onValueChange={(ticker) => onChange({ label: ticker })}>
              <SelectTrigger aria-label={formatMessage(MESSAGES.ticker)}>
                <SelectValue placeholder={formatMessage(MESSAGES.ticker)} />
              </SelectTrigger>
              <SelectContent>
                {WALLET_TICKERS.map((ticker) => (
                  <SelectItem key={ticker} value={ticker}>
                    {ticker}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          ) : (
            <Input
              value={label}
              aria-label={formatMessage(MESSAGES.label)}
              placeholder={formatMessage(MESSAGES.label)}
              autoComplete="off"
              onChange={(event) => onChange({ label: event.currentTarget.value })}
            />
          )}
          <div className="flex gap-1">
            <Input
              value={value}
              aria-label={valueHint}
              placeholder={valueHint}
              autoComplete="off"
              autoCapitalize="none"
              spellCheck={false}
              className="min-w-0 flex-1"
              onChange={(event) => onChange({ value: event.currentTarget.value })}
            />
            {type === 'media' && <FieldUpload accept={accept} onUploaded={onUploaded} />}
          </div>
          {doubt && accept && (
            <p role="status" className="flex gap-1.5 text-sm text-warning sm:col-start-2">
              <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0" />
              {formatMessage(DOUBTS[accept][doubt])}
            </p>
          )}
        </div>
        <IconButton label={formatMessage(MESSAGES.remove)} className="-me-1.5 text-destructive" onClick={onRemove}>
          <X />
        </IconButton>
      </div>
    </SettingsRow>
  );
}

interface MoveButtonProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly disabled: boolean;
  readonly onClick: () => void;
}

const MoveButton = ({ icon: Icon, ...button }: MoveButtonProps) => (
  <IconButton className="h-5! w-7! disabled:opacity-30 touch:h-8! touch:w-9!" {...button}>
    <Icon className="size-3.5!" />
  </IconButton>
);
