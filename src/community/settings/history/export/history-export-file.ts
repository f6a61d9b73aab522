import { isNativePlatform } from '#src/core/config/platform.ts';
import { downloadBytes, saveBytesToDevice } from '#src/media/device/save-to-device.ts';
import type { HistoryExportModel } from './types.ts';

export const HTML_TYPE = 'text/html;charset=utf-8';

export interface HistoryExportFile {
  readonly name: string;
  readonly content: Blob;
  readonly channelCount: number;
  readonly messageCount: number;
}

export function historyExportFileName({
  communityIdHex,
  communityName,
  generatedAtMs,
}: Pick<HistoryExportModel, 'communityIdHex' | 'communityName' | 'generatedAtMs'>): string {
  const name = communityName.replace(/[^\p{L}\p{M}\p{N}\-_. ]/gu, '_').trim() || 'community';
  return `${name} [${communityIdHex.slice(0, 8)}] ${new Date(generatedAtMs).toISOString().slice(0, 10)}.html`;
}

/** Saves the file. Resolves to a description of its location, which browsers don't provide. */
export async function downloadHistoryExport({ content, name }: HistoryExportFile): Promise<string | undefined> {
  if (isNativePlatform()) return saveBytesToDevice(name, new Uint8Array(await content.arrayBuffer()), HTML_TYPE);
  downloadBytes(name, content);
  return undefined;
}
