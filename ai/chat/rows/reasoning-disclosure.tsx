import { BrainCircuit, ChevronDown, ChevronUp } from 'lucide-react';
import { clipText } from '#ai/tools/tool-detail-block.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './reasoning-disclosure.module.css';

interface ReasoningDisclosureProps {
  text: string;
  streaming: boolean;
  isOpen: boolean;
  onToggle: (isOpen: boolean) => void;
}

/** What the model thought before it said something: there for who wants to know. */
export function ReasoningDisclosure({ text, streaming, isOpen, onToggle }: ReasoningDisclosureProps) {
  const { t } = useTranslation('ai');
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <div className={styles.block}>
      <button
        type="button"
        className={styles.header}
        aria-expanded={isOpen}
        aria-label={t(isOpen ? 'chat.hideReasoning' : 'chat.showReasoning')}
        onClick={() => onToggle(!isOpen)}
      >
        <BrainCircuit size={15} />
        <span className={styles.label}>{t('chat.reasoning')}</span>
        {streaming && <Spinner size={13} />}
        <Chevron size={15} />
      </button>
      {isOpen && <Text className={styles.text}>{clipText(text, t('tools.clipped'))}</Text>}
    </div>
  );
}
