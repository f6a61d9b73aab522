'use no memo';

import type { ReactNode } from 'react';
import type { HighlightNode } from '#src/media/code/types.ts';

export const renderHighlightNodes = (nodes: readonly HighlightNode[]): ReactNode[] =>
  nodes.map((node, index) => {
    if (node.type === 'text') return node.value;
    const { className } = node.properties;
    return (
      <span key={index} className={Array.isArray(className) ? className.join(' ') : undefined}>
        {renderHighlightNodes(node.children)}
      </span>
    );
  });
