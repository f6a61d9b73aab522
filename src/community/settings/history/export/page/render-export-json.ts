import type { ExportAttachment, ExportMessage, ExportProfile, HistoryExportModel } from '../types.ts';

const isEmbedded = (address: string | undefined): boolean => address?.startsWith('data:') === true;

/** Yields the model as JSON in parts that end with a line break. Omits files that are embedded in the page. */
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

/** Without the closing brace, because more follows. */
const opened = (value: object, level: number): string => indented(value, level).replace(/\s*\}$/, '');

/** Formats a value for the given nesting level. */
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
