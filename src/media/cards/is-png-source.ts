/** By its type, or else by the name in its address. */
export function isPngSource(url: string, mime?: string): boolean {
  const type = mime?.toLowerCase();
  if (type && !type.startsWith('application/octet-stream')) return type === 'image/png';
  return /^[^?#]*\.png(?:[?#]|$)/i.test(url);
}
