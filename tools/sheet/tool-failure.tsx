import { SquareTerminal } from 'lucide-react';
import { Button } from '#ui/controls/button.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './tool-failure.module.css';
import type { Refusal } from './use-server-action.ts';

interface ToolFailureProps {
  failure: Refusal;
  runLabel?: string;
  onRun?: (command: string) => void;
}

/** Why something wasn't done, and how the user can do it all the same. */
export const ToolFailure = ({ failure: { reason, command }, runLabel, onRun }: ToolFailureProps) => (
  <div className={styles.box} role="alert">
    <Text className={styles.reason}>{reason}</Text>
    {command && runLabel && onRun && (
      <>
        <Text as="code" variant="code" className={styles.command}>
          {command}
        </Text>
        <Button variant="secondary" icon={SquareTerminal} label={runLabel} onClick={() => onRun(command)} />
      </>
    )}
  </div>
);
