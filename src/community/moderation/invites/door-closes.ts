/** Warning before an action that ends the invite link in the build settings. */
export const DOOR_CLOSES = {
  id: 'openDoor.closes',
  defaultMessage:
    "The invite link in this site's settings stops working then. Newcomers can't come in until the settings name a new one.",
};
