const MAX_LENGTH = 8192;

/** Whether the text is a BitTorrent magnet link with an info hash. */
export function isMagnetLink(text: string): boolean {
  if (text.length > MAX_LENGTH || !/^magnet:\?/i.test(text)) return false;
  const params = new URLSearchParams(text.slice(text.indexOf('?') + 1));
  return params.getAll('xt').some((topic) => /^urn:bt[im]h:[a-z0-9]+$/i.test(topic));
}
