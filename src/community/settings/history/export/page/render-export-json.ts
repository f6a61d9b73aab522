import type { ExportAttachment, ExportMessage, ExportProfile, HistoryExportModel } from '../types.ts';

const isEmbedded = (address: string | undefined): boolean => address?.startsWith('data:') === true;

/** The model as JSON, in parts that end with a line, without the files that stand in the page anyway. */
export function* renderHistoryExportJson(model: HistoryExportModel): Generator<string> {
  const { channels, communityIdHex, communityName, generatedAtMs, profiles } = model;
  const people = Object.fromEntries(Object.entries(profiles).map(([key, profile]) => [key, withoutPicture(profile)]));
  const head = { communityName, communityIdHex, generatedAtMs, profiles: people };
  yield `${opened(head, 0)},\n`;
  yield '  "channels": [\n';
  for (const [at, { messages, ...channel }] of channels.entries()) {
    yield `    ${opened(channel, 2)},\n      "messages": [\n`;
    for (const [index, message] of messages.entries()) {
      yield `        ${indented(withoutFiles(message), 4)}${index < messages.length - 1 ? ',' : ''}\n`;
    }
    yield `      ]\n    }${at < channels.length - 1 ? ',' : ''}\n`;
  }
  yield '  ]\n}\n';
}

/** Without its end, since more follows. */
const opened = (value: object, level: number): string => indented(value, level).replace(/\s*\}$/, '');

/** As it stands in a larger text that is indented by two blanks a level. */
const indented = (value: unknown, level: number): string =>
  JSON.stringify(value, null, 2).replaceAll('\n', `\n${'  '.repeat(level)}`);

const withoutPicture = ({ picture, ...profile }: ExportProfile): ExportProfile =>
  picture && !isEmbedded(picture) ? { ...profile, picture } : profile;

const withoutFiles = (message: ExportMessage): ExportMessage =>
  message.attachments.length === 0 ? message : { ...message, attachments: message.attachments.map(withoutFile) };

function withoutFile(attachment: ExportAttachment): ExportAttachment {
  const { dataUri: _, ...rest } = attachment;
  return rest;
}
