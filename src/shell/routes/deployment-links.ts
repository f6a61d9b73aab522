import { getBuildConfig } from '#src/core/config/build-config.ts';

/** An invite link to this deployment's community; `undefined` if none is configured. */
export const CONFIGURED_INVITE_URL = getBuildConfig('OSTREL_INVITE_URL');
/** The address of that community's application form; empty if there is none. */
export const CONFIGURED_APPLY_ADDRESS = getBuildConfig('OSTREL_APPLY');
