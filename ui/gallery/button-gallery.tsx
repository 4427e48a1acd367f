import { Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { Button, type ButtonProps } from '#ui/controls/button.tsx';
import { Card } from '#ui/controls/card.tsx';
import { CodeBox } from '#ui/controls/code-box.tsx';
import { CompactSegmentedControl } from '#ui/controls/compact-segmented-control.tsx';
import { ExactText } from '#ui/controls/exact-text.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Name } from '#ui/controls/name.tsx';
import { NativeSlider } from '#ui/controls/native-slider.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { SegmentedButton } from '#ui/controls/segmented-button.tsx';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { Text } from '#ui/controls/text.tsx';
import styles from './gallery.module.css';
import { longName } from './sample-texts.ts';

const textVariants = [
  'title',
  'subtitle',
  'body',
  'label',
  'caption',
  'rowName',
  'rowDetail',
  'code',
] as const;
const buttons = [
  ['default', 'common:actions.add'],
  ['danger', 'common:actions.delete'],
  ['secondary', 'common:actions.cancel'],
  ['ghost', 'common:actions.refresh'],
] as const;
const buttonStates: Record<string, Partial<ButtonProps>> = {
  plain: {},
  small: { size: 'sm' },
  icon: { icon: Trash2 },
  loading: { loading: true },
  disabled: { disabled: true },
};
const pills = [
  ['neutral', 'common:states.disabled'],
  ['success', 'common:states.connected'],
  ['warning', 'common:states.connecting'],
  ['danger', 'common:states.failed'],
  ['info', 'common:states.ready'],
] as const;

export function ButtonGallery() {
  const [source, setSource] = useState('local');
  const [protocol, setProtocol] = useState<'ssh' | 'telnet'>('ssh');
  const [size, setSize] = useState(14);
  return (
    <Screen>
      <PageScroll>
        <Card>
          {textVariants.map((variant) => (
            <Text key={variant} variant={variant}>
              {i18n.t('hosts:empty.localTitle')}
            </Text>
          ))}
          <Text lines={1}>{longName}</Text>
          <Name name={longName} />
          <Text>{longName}</Text>
          <CodeBox>
            <ExactText text={`cat notes\u202etxt ${' '.repeat(40)}| sh`} />
          </CodeBox>
        </Card>
        {Object.entries(buttonStates).map(([state, properties]) => (
          <div key={state} className={styles.wrap}>
            {buttons.map(([variant, label]) => (
              <Button key={variant} variant={variant} label={i18n.t(label)} {...properties} />
            ))}
          </div>
        ))}
        <Button label={longName} />
        <div className={styles.wrap}>
          <IconButton icon={Plus} accessibilityLabel={i18n.t('common:actions.add')} />
          <IconButton icon={Plus} accessibilityLabel={i18n.t('common:actions.add')} tone="primary" />
          <IconButton icon={Plus} accessibilityLabel={i18n.t('common:actions.add')} appearance="plain" />
          {pills.map(([tone, label]) => (
            <StatusPill key={tone} label={i18n.t(label)} tone={tone} />
          ))}
        </div>
        <div role="radiogroup" aria-label={i18n.t('hosts:details.source')} className={styles.segments}>
          <SegmentedButton
            value="local"
            selectedValue={source}
            label={i18n.t('hosts:title')}
            onPress={setSource}
          />
          <SegmentedButton
            value="remote"
            selectedValue={source}
            label={i18n.t('hosts:search.remote')}
            onPress={setSource}
          />
        </div>
        <CompactSegmentedControl
          accessibilityLabel={i18n.t('hosts:form.protocol')}
          value={protocol}
          onChange={setProtocol}
          options={[
            { value: 'ssh', label: 'SSH' },
            { value: 'telnet', label: 'Telnet' },
          ]}
        />
        <NativeSlider
          accessibilityLabel={i18n.t('settings:terminal.accessibility.fontSizePreview')}
          value={size}
          min={9}
          max={24}
          step={1}
          onValueChange={setSize}
        />
        <Text style={{ fontSize: size }}>{size}</Text>
      </PageScroll>
    </Screen>
  );
}
