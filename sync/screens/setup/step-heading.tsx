import { Text } from '#ui/controls/text.tsx';
import styles from './setup-step.module.css';

export const StepHeading = ({ title, description }: { title: string; description: string }) => (
  <div>
    <Text as="h2" className={styles.heading}>
      {title}
    </Text>
    <Text as="p" className={styles.description}>
      {description}
    </Text>
  </div>
);
