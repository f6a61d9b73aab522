import type { ReactNode } from 'react';

export interface NoticePageProps {
  readonly icon: ReactNode;
  readonly title: ReactNode;
  readonly text?: ReactNode;
  /** Links or buttons to go on. */
  readonly children: ReactNode;
}

/** A page that only explains why there is nothing else to show. */
export const NoticePage = ({ children, icon, text, title }: NoticePageProps) => (
  <div role="alert" className="m-auto grid max-w-96 justify-items-center gap-2 p-6 text-center">
    <span aria-hidden className="mb-1 text-muted-foreground [&>.lucide]:size-6">
      {icon}
    </span>
    <h1 className="text-xl font-semibold text-balance">{title}</h1>
    {text && <p className="text-balance text-muted-foreground">{text}</p>}
    <div className="mt-4">{children}</div>
  </div>
);
