import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CallProgressBar, type PlaceBar } from './call-bars.tsx';

const REQUESTING = { id: 'persistentVoiceRoom.requestingAccess', defaultMessage: 'Requesting voice access…' };

/** Shown while credentials for the room are being requested. */
export const RequestingAccess = ({ placeBar }: { readonly placeBar: PlaceBar }) => (
  <CallProgressBar placeBar={placeBar} label={useAppIntl().formatMessage(REQUESTING)} />
);
