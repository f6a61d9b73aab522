import type { Pubkey } from '#src/core/contracts/ids.ts';
import { downloadFileName, sanitizeFileName } from '#src/core/media/file-names.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { DataUri, ExportAttachment, ExportMessage, ExportProfile, HistoryExportModel } from '../types.ts';
import {
  cssSafeUrl,
  escapeHtml,
  exportAuthorName,
  exportPictureUrl,
  exportSafeUrl,
  linkifyEscaped,
  withNames,
} from './safe-text.ts';

const MESSAGES = messageDescriptorMap({
  failed: {
    id: 'historyExport.attachmentFailed',
    defaultMessage: 'Attachment could not be decrypted for offline embedding.',
  },
  sourceLink: { id: 'historyExport.sourceLink', defaultMessage: 'Source link' },
});
const TAGS = messageDescriptorMap({
  reply: { id: 'historyExport.tag.reply', defaultMessage: 'reply' },
  edited: { id: 'historyExport.tag.edited', defaultMessage: 'edited' },
  folded: { id: 'historyExport.tag.folded', defaultMessage: 'folded in the app' },
});

export const isoTime = (ms: number): string => new Date(ms).toISOString();

/** The labels next to the author's name. */
export const messageTags = ({ edited, folded, replyTo }: ExportMessage): string[] => [
  ...(replyTo ? [translate(TAGS.reply)] : []),
  ...(edited ? [translate(TAGS.edited)] : []),
  ...(folded ? [translate(TAGS.folded)] : []),
];

/** The files that the page already contains, by content, with their numbers. */
export type PageFiles = Map<DataUri, number>;

export function renderExportMessage(model: HistoryExportModel, message: ExportMessage, files: PageFiles): string {
  const { attachments, author, content, ms, reactions } = message;
  const tags = messageTags(message).map((text) => `<span class="tag">${escapeHtml(text)}</span>`);
  const text = withNames(model, withoutAttached(content, attachments));
  const pills = reactions.map(
    ({ count, emoji }) => `<span class="reaction">${escapeHtml(emoji)} <b>${count}</b></span>`,
  );
  return [
    `<div class="msg">${renderAvatar(model, author)}<div class="msg-body"><div class="msg-head">`,
    `<span class="author" dir="auto">${escapeHtml(exportAuthorName(model, author))}</span>`,
    `<span class="time">${isoTime(ms)}</span>${tags.join('')}</div>`,
    text && `<div class="content" dir="auto">${linkifyEscaped(text)}</div>`,
    ...attachments.map((attachment) => renderExportAttachment(attachment, files)),
    pills.length > 0 ? `<div class="reactions">${pills.join('')}</div>` : '',
    '</div></div>\n',
  ].join('');
}

/** Removes the URLs of attachments from the text, since the files themselves are shown below it. */
const withoutAttached = (content: string, attachments: readonly ExportAttachment[]): string =>
  attachments.length === 0 ? content : attachments.reduce((text, { url }) => text.replaceAll(url, ''), content).trim();

/** Sets the picture for all avatars that share it, so that the file contains it only once. */
export function avatarRule(people: readonly ExportProfile[]): string {
  const picture = people[0]?.picture;
  if (!picture) return '';
  // Addresses from others never start like this: the model only accepts web addresses for them.
  const url = picture.startsWith('data:') ? picture : cssSafeUrl(picture);
  return url ? `${people.map(({ pubkey }) => `.av-${pubkey}`).join()}{background-image:url("${url}")}\n` : '';
}

function renderAvatar(model: HistoryExportModel, author: Pubkey): string {
  if (model.profiles[author]?.picture) return `<span class="avatar av-${author}"></span>`;
  return `<span class="avatar avatar-fallback">${escapeHtml(initialOf(exportAuthorName(model, author)) || '?')}</span>`;
}

export const initialOf = (name: string): string => (Array.from(name.trim())[0] ?? '').toUpperCase();

function renderExportAttachment({ dataUri, failed, mime = '', name, url }: ExportAttachment, files: PageFiles): string {
  const source = exportSafeUrl(url);
  if (failed) {
    const link = source && ` ${newTabLink(source, translate(MESSAGES.sourceLink))}`;
    return `<div class="attachment failed">${escapeHtml(translate(MESSAGES.failed))}${link ?? ''}</div>`;
  }
  if (dataUri) {
    const addressAs = (attribute: string) => embeddedAddress(attribute, dataUri, files);
    return renderEmbedded(addressAs, mime, name ? sanitizeFileName(name) : downloadFileName(url, mime));
  }
  // The sender's MIME type only determines which element is used. Browsers detect the image format themselves.
  const picture = mime.startsWith('image/') && !mime.startsWith('image/svg') ? exportPictureUrl(url) : undefined;
  if (picture) return `<img class="attachment" src="${escapeHtml(picture)}" alt="" loading="lazy">`;
  return `<div class="attachment file">${source ? newTabLink(source, url) : escapeHtml(url)}</div>`;
}

/** A repeated file only has its number. The page's script takes the address from the first occurrence. */
function embeddedAddress(attribute: string, dataUri: DataUri, files: PageFiles): string {
  const known = files.get(dataUri);
  if (known !== undefined) return `data-file="${known}"`;
  files.set(dataUri, files.size);
  // A data URI contains no characters that need escaping.
  return `data-file="${files.size - 1}" ${attribute}="${dataUri}"`;
}

/** `mime` is the type that was detected from the file's content. */
function renderEmbedded(addressAs: (attribute: string) => string, mime: string, fileName: string): string {
  if (mime.startsWith('image/'))
    return `<img class="attachment" ${addressAs('src')} alt="" loading="lazy" decoding="async">`;
  const [kind] = mime.split('/');
  if (kind === 'audio' || kind === 'video') {
    return `<${kind} class="attachment" ${addressAs('src')} controls preload="none"></${kind}>`;
  }
  // Browsers don't open pages from data URIs, but save them.
  const name = escapeHtml(fileName);
  return `<div class="attachment file"><a ${addressAs('href')} download="${name}">${name}</a></div>`;
}

const newTabLink = (url: string, text: string): string =>
  `<a href="${escapeHtml(url)}" target="_blank" rel="noopener noreferrer">${escapeHtml(text)}</a>`;
