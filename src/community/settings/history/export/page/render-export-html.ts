// Renders the exported page. Only its own script can run: the content security policy requires a nonce, and everything
// written by users is escaped.
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { groupBy } from '#src/core/group-by.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLanguage, translate } from '#src/i18n/translate.ts';
import type { ExportChannel, HistoryExportModel } from '../types.ts';
import { EXPORT_STYLESHEET, EXPORT_TAB_SCRIPT } from './export-page-look.ts';
import { renderHistoryExportJson } from './render-export-json.ts';
import { exportedAtText, renderHistoryExportText } from './render-export-text.ts';
import { avatarRule, initialOf, type PageFiles, renderExportMessage } from './render-message.ts';
import { escapeHtml } from './safe-text.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'historyExport.title', defaultMessage: '{community} Tavrine export' },
  chat: { id: 'historyExport.tab.chat', defaultMessage: 'Chat' },
  text: { id: 'historyExport.tab.text', defaultMessage: 'Text' },
  noChannels: { id: 'historyExport.noChannels', defaultMessage: 'No channels' },
  nothingToShow: { id: 'historyExport.nothingToShow', defaultMessage: 'Nothing to show.' },
  noMessages: { id: 'historyExport.noMessages', defaultMessage: 'No messages in this channel.' },
});
/** Browsers only lay out the groups of lines that are visible. */
const PARTS_A_GROUP = 200;

const text = (message: keyof typeof MESSAGES): string => escapeHtml(translate(MESSAGES[message]));

/** Yields the page in parts, to be concatenated. */
export function* renderHistoryExportHtml(model: HistoryExportModel, mark = newMark()): Generator<string> {
  yield headOf(model, mark);
  yield `<style nonce="${mark}">\n`;
  for (const people of groupBy(Object.values(model.profiles), ({ picture }) => picture).values())
    yield avatarRule(people);
  yield `</style>\n</head>\n<body>\n<nav class="tabs">`;
  yield `<button class="tab active" data-view="chat">${text('chat')}</button>`;
  yield `<button class="tab" data-view="text">${text('text')}</button>`;
  yield `<button class="tab" data-view="json">JSON</button></nav>\n`;
  yield* renderChat(model);
  yield '<section class="view view-text" data-view="text"><pre tabindex="0">';
  yield* inGroups(renderHistoryExportText(model));
  yield '</pre></section>\n<section class="view view-json" data-view="json"><pre tabindex="0">';
  yield* inGroups(renderHistoryExportJson(model));
  yield `</pre></section>\n<script nonce="${mark}">${EXPORT_TAB_SCRIPT}</script>\n</body>\n</html>\n`;
}

/** A nonce that authors of messages can't have known. */
const newMark = (): string => bytesToHex(randomBytes(16));

function headOf({ communityName }: HistoryExportModel, mark: string): string {
  const policy = [
    "default-src 'none'",
    `script-src 'nonce-${mark}'`,
    `style-src 'nonce-${mark}'`,
    'img-src data: https: http:',
    'media-src data:',
    "base-uri 'none'",
    "form-action 'none'",
  ];
  return `<!doctype html>
<html lang="${escapeHtml(currentLanguage())}">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${policy.join('; ')}">
<meta name="referrer" content="no-referrer">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(translate(MESSAGES.title, { community: communityName }))}</title>
<style nonce="${mark}">${EXPORT_STYLESHEET}</style>
`;
}

function* renderChat(model: HistoryExportModel): Generator<string> {
  const { channels, communityIdHex, communityName, icon } = model;
  yield '<section class="view view-chat active" data-view="chat">\n<aside class="side"><div class="community">';
  yield icon
    ? `<img src="${icon}" alt="">`
    : `<span class="fallback">${escapeHtml(initialOf(communityName) || '#')}</span>`;
  yield `<span dir="auto">${escapeHtml(communityName)}</span></div>\n<nav class="channels">`;
  if (channels.length === 0) yield `<div class="empty">${text('noChannels')}</div>`;
  for (const channel of channels) yield channelButton(channel);
  yield `</nav>\n<div class="exported">${escapeHtml(exportedAtText(model))}<br>${communityIdHex.slice(0, 16)}…</div></aside>`;
  const title = escapeHtml(channels[0]?.name ?? '');
  yield `\n<main class="main"><div class="top"><span class="hash">#</span> <span id="pane-title">${title}</span></div>`;
  yield '<div class="panes">\n';
  if (channels.length === 0) yield `<div class="empty">${text('nothingToShow')}</div>`;
  const files: PageFiles = new Map();
  for (const { channelIdHex, messages } of channels) {
    yield `<section class="pane" data-pane="${channelIdHex}" tabindex="0">\n`;
    if (messages.length === 0) yield `<div class="empty">${text('noMessages')}</div>`;
    for (const message of messages) yield renderExportMessage(model, message, files);
    yield '</section>\n';
  }
  yield '</div></main>\n</section>\n';
}

function channelButton({ channelIdHex, isPrivate, messages, name }: ExportChannel): string {
  const label = escapeHtml(name);
  return `<button class="ch" data-ch="${channelIdHex}" data-name="${label}"><span class="hash">${isPrivate ? '🔒' : '#'}</span><span class="name" dir="auto">${label}</span><span class="count">${messages.length}</span></button>`;
}

function* inGroups(parts: Iterable<string>): Generator<string> {
  let count = 0;
  for (const part of parts) {
    if (count % PARTS_A_GROUP === 0) yield `${count > 0 ? '</span>' : ''}<span class="lines">`;
    yield escapeHtml(part);
    count++;
  }
  if (count > 0) yield '</span>';
}
