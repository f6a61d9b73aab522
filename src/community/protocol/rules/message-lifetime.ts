/** How long messages of the community stay, in whole seconds; 0 for good. */
export function messageExpirationSeconds(metadata: Readonly<Record<string, unknown>> | undefined): number {
  const seconds = metadata?.['message_expiration'];
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds >= 1 ? Math.floor(seconds) : 0;
}
