import { getBuildConfig } from '#src/core/config/build-config.ts';

/** An invite link to the community that this deployment opens; nothing when it sets none. */
export const CONFIGURED_INVITE_URL = getBuildConfig('OSTREL_INVITE_URL');
/** The address of that community's application form; empty when it has none. */
export const CONFIGURED_APPLY_ADDRESS = getBuildConfig('OSTREL_APPLY');
