import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ExportAttachment, ExportChannel, ExportMessage, HistoryExportModel } from '../types.ts';
import { isoTime, messageTags } from './render-message.ts';
import { exportAuthorName, withNames } from './safe-text.ts';

const MESSAGES = messageDescriptorMap({
  communityId: { id: 'historyExport.communityId', defaultMessage: 'Community {id}' },
  exportedAt: { id: 'historyExport.exportedAt', defaultMessage: 'Exported {time}' },
  heading: {
    id: 'historyExport.channelHeading',
    defaultMessage: '#{name}  {count, plural, one {# message} other {# messages}}',
  },
  privateHeading: {
    id: 'historyExport.channelHeadingPrivate',
    defaultMessage: '#{name} (private)  {count, plural, one {# message} other {# messages}}',
  },
  attachment: { id: 'historyExport.attachment', defaultMessage: "'<'attachment: {url}>" },
  undecryptable: {
    id: 'historyExport.attachmentUndecryptable',
    defaultMessage: "'<'attachment (undecryptable): {url}>",
  },
});
const RULE = '='.repeat(56);

export const exportedAtText = ({ generatedAtMs }: HistoryExportModel): string =>
  translate(MESSAGES.exportedAt, { time: isoTime(generatedAtMs) });

/** Yields the transcript in parts that end with a line break. */
export function* renderHistoryExportText(model: HistoryExportModel): Generator<string> {
  const id = translate(MESSAGES.communityId, { id: model.communityIdHex });
  yield `${model.communityName}\n${id}\n${exportedAtText(model)}\n\n`;
  for (const channel of model.channels) {
    yield `${RULE}\n${headingOf(channel)}\n${RULE}\n`;
    for (const message of channel.messages) yield `${linesOf(model, message).join('\n')}\n`;
    yield '\n';
  }
}

const headingOf = ({ isPrivate, messages, name }: ExportChannel): string =>
  translate(isPrivate ? MESSAGES.privateHeading : MESSAGES.heading, { name, count: messages.length });

function linesOf(model: HistoryExportModel, message: ExportMessage): string[] {
  const { attachments, author, content, ms, reactions } = message;
  const tags = messageTags(message).join(', ');
  const below = [
    ...(content ? withNames(model, content).split('\n') : []),
    ...attachments.map(attachmentLine),
    ...(reactions.length > 0 ? [reactions.map(({ count, emoji }) => `${emoji} ${count}`).join('  ')] : []),
  ];
  const head = `[${isoTime(ms)}] ${exportAuthorName(model, author)}${tags && ` (${tags})`}`;
  return [head, ...below.map((line) => `    ${line}`)];
}

const attachmentLine = ({ failed, url }: ExportAttachment): string =>
  translate(failed ? MESSAGES.undecryptable : MESSAGES.attachment, { url });
