'use no memo';

import { createContext, useContext, useState, type ComponentProps, type ReactNode } from 'react';
import { Button } from './button.tsx';

export interface SignInScreenProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
}

/** Renders the sign-in screen over the whole window. The layout provides it. */
export const SignInScreenContext = createContext<(props: SignInScreenProps) => ReactNode>(() => null);

/** Opens the sign-in screen. Afterwards the page reacts by itself to the signed-in user. */
export function SignInButton(props: Omit<ComponentProps<typeof Button>, 'onClick'>) {
  const [isOpen, setIsOpen] = useState(false);
  const drawScreen = useContext(SignInScreenContext);
  return (
    <>
      <Button {...props} onClick={() => setIsOpen(true)} />
      {drawScreen({ isOpen, onClose: () => setIsOpen(false) })}
    </>
  );
}
