/** By its type, or else by its file extension. */
export function isPngSource(url: string, mime?: string): boolean {
  const type = mime?.toLowerCase();
  if (type && !type.startsWith('application/octet-stream')) return type === 'image/png';
  return /^[^?#]*\.png(?:[?#]|$)/i.test(url);
}
