import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { Button } from '#ui/controls/button.tsx';
import { GroupedSection } from '#ui/controls/card.tsx';
import { InlineField } from '#ui/controls/inline-field.tsx';
import { askHostKey, askToDelete } from './sample-alerts.ts';

/** Content of a layer, from which alerts come up above it. */
export function SampleForm() {
  const [name, setName] = useState('');
  return (
    <div style={{ display: 'grid', gap: 16, padding: 16 }}>
      <GroupedSection>
        <InlineField
          label={i18n.t('hosts:form.name')}
          value={name}
          onChangeText={setName}
          placeholder={i18n.t('hosts:form.namePlaceholder')}
        />
      </GroupedSection>
      <Button variant="danger" label={i18n.t('hosts:actions.delete')} onClick={askToDelete} />
      <Button variant="secondary" label={i18n.t('common:actions.continue')} onClick={askHostKey} />
    </div>
  );
}
