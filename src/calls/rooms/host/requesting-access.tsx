import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CallProgressBar, type PlaceBar } from './call-bars.tsx';

const REQUESTING = { id: 'persistentVoiceRoom.requestingAccess', defaultMessage: 'Requesting voice access…' };

/** While somebody is asked for a place in the room. */
export const RequestingAccess = ({ placeBar }: { readonly placeBar: PlaceBar }) => (
  <CallProgressBar placeBar={placeBar} label={useAppIntl().formatMessage(REQUESTING)} />
);
