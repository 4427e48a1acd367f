import { Suspense } from 'react';
import { classNames } from '#ui/controls/class-names.ts';
import type { DockPanel, DockToolProps } from './dock-tools.tsx';
import styles from './tool-panel-content.module.css';

interface ToolPanelContentProps extends DockToolProps {
  panel: DockPanel;
}

export const ToolPanelContent = ({ panel: { id, Panel, isTall }, ...of }: ToolPanelContentProps) => (
  // Each panel begins at its top.
  <div key={id} className={classNames(styles.panel, isTall && styles.tall)}>
    <Suspense>
      <Panel {...of} />
    </Suspense>
  </div>
);
