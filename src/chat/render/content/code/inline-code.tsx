'use no memo';

export const InlineCode = ({ code }: { readonly code: string }) => (
  <code className="rounded-xs border border-line bg-wash px-1 py-px font-mono text-[0.85em] box-decoration-clone">
    {code}
  </code>
);
