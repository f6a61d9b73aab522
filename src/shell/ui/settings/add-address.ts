import { toast } from '../toasts/toast.ts';

export interface AddressList {
  readonly addresses: readonly string[];
  /** Returns nothing for an invalid address. */
  readonly normalize: (text: string) => string | null | undefined;
  readonly onAdd: (address: string) => void;
  readonly invalidTitle: string;
  readonly invalidDescription: string;
  readonly duplicateTitle: string;
}

/** Adds an address that was typed in `TextListRows`, or tells the user why it can't be added. */
export function addAddress(text: string, list: AddressList): boolean {
  const address = list.normalize(text);
  if (!address) {
    toast({ variant: 'destructive', title: list.invalidTitle, description: list.invalidDescription });
    return false;
  }
  if (list.addresses.includes(address)) {
    toast({ title: list.duplicateTitle, description: address });
    return false;
  }
  list.onAdd(address);
  return true;
}
