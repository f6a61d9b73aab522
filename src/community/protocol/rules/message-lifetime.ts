/** How long the community's messages are kept, in whole seconds; 0 means forever. */
export function messageExpirationSeconds(metadata: Readonly<Record<string, unknown>> | undefined): number {
  const seconds = metadata?.['message_expiration'];
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds >= 1 ? Math.floor(seconds) : 0;
}
