'use no memo';

import { isWebxdcMime } from '#src/core/media/file-types.ts';
import { messageVideoBox } from '#src/media/video/video-box.ts';
import type { FileToken } from '#src/chat/render/text/types.ts';

/** Has the size of the media that will be shown, to avoid layout shifts. */
export const MediaPlace = ({ token }: { readonly token: FileToken }) => (
  <span className="my-1 block max-w-full" style={boxOf(token)} />
);

function boxOf({ type, mime, dim, waveform }: FileToken) {
  if (mime?.startsWith('model/')) return { width: 320, aspectRatio: 4 / 3 };
  if (type === 'file-embed' || isWebxdcMime(mime)) return { height: 58 };
  return mime?.startsWith('audio/') ? { height: waveform ? 54 : 98 } : messageVideoBox(dim);
}
