import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { AppDialog } from '#ui/controls/app-dialog.tsx';
import { AppFullScreen } from '#ui/controls/app-full-screen.tsx';
import { AppSheet } from '#ui/controls/app-sheet.tsx';
import { AppSidePanel } from '#ui/controls/app-side-panel.tsx';
import { Button } from '#ui/controls/button.tsx';
import { TextArea } from '#ui/controls/form-input.tsx';
import { FormSheet } from '#ui/controls/form-sheet.tsx';
import { NativeTextPrompt } from '#ui/controls/native-text-prompt.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { createDirectoryPicker } from '#ui/directory-picker/pick-directory.ts';
import { ActionLayers } from './action-layers.tsx';
import { askHostKey, askMigration, askToDelete } from './sample-alerts.ts';
import { sampleFolders } from './sample-folders.ts';
import { SampleForm } from './sample-form.tsx';
import { longName, longText } from './sample-texts.ts';

const pickDirectory = createDirectoryPicker(sampleFolders);

const layers = [
  'Sheet',
  'Form sheet',
  'Picker',
  'Dialog',
  'Full screen',
  'Side panel',
  'Text prompt',
] as const;

const openers: Record<string, () => unknown> = {
  'Alert with two buttons': askToDelete,
  'Alert with three buttons': askHostKey,
  'Tall alert': askMigration,
  'Folder picker': () =>
    pickDirectory().then(
      ({ name }) => toast.message(name),
      () => {},
    ),
  'Toast of success': () => toast.success(i18n.t('common:states.connected')),
  'Toast of a failure': () => toast.error(longName, { description: longText }),
};

export function LayerGallery() {
  const [layer, setLayer] = useState<(typeof layers)[number] | null>(null);
  const [saving, setSaving] = useState(false);
  const layerProps = (name: (typeof layers)[number]) => ({
    visible: layer === name,
    accessibilityLabel: name,
    onClose: () => setLayer(null),
  });
  const save = () => {
    setSaving(true);
    setTimeout(() => {
      setSaving(false);
      setLayer(null);
    }, 1000);
  };
  const title = i18n.t('hosts:form.edit');

  return (
    <Screen style={{ position: 'relative' }}>
      <PageScroll>
        {layers.map((name) => (
          <Button key={name} variant="secondary" label={name} onClick={() => setLayer(name)} />
        ))}
        {Object.entries(openers).map(([name, open]) => (
          <Button key={name} variant="secondary" label={name} onClick={open} />
        ))}
        <ActionLayers />
      </PageScroll>

      <AppSheet {...layerProps('Sheet')} keyboardAware>
        <NavigationBar variant="sheet" title={title} onBack={() => setLayer(null)} />
        <SampleForm />
      </AppSheet>
      <FormSheet
        {...layerProps('Form sheet')}
        title={title}
        message={longText}
        canSave
        saving={saving}
        onSave={save}
      >
        <SampleForm />
        <TextArea aria-label={i18n.t('hosts:form.remark')} style={{ minHeight: 600 }} />
        <SampleForm />
      </FormSheet>
      <FormSheet
        {...layerProps('Picker')}
        title={longName}
        saveActionVariant="done"
        saveLabel={i18n.t('common:actions.done')}
        canSave
        onSave={() => setLayer(null)}
      >
        <Text>{longText}</Text>
      </FormSheet>
      <AppDialog {...layerProps('Dialog')}>
        <PageScroll>
          <Text>{longText.repeat(8)}</Text>
          <Button label={i18n.t('common:actions.close')} onClick={() => setLayer(null)} />
        </PageScroll>
      </AppDialog>
      <AppFullScreen {...layerProps('Full screen')}>
        <NavigationBar variant="sheet" title={longName} onBack={() => setLayer(null)} />
        <SampleForm />
      </AppFullScreen>
      <AppSidePanel {...layerProps('Side panel')}>
        <NavigationBar title={i18n.t('hosts:groups.ungrouped')} onBack={() => setLayer(null)} />
        <SampleForm />
      </AppSidePanel>
      <NativeTextPrompt
        {...layerProps('Text prompt')}
        title={i18n.t('hosts:form.name')}
        message={longText}
        initialValue="web-01"
        placeholder={i18n.t('hosts:form.namePlaceholder')}
        cancelLabel={i18n.t('common:actions.cancel')}
        confirmLabel={i18n.t('common:actions.save')}
        validate={(text) => text !== ''}
        onSubmit={async (text) => toast.message(text)}
      />
    </Screen>
  );
}
