import { Ellipsis, Pencil, SquareTerminal, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { ActionSheet } from '#ui/controls/action-sheet.tsx';
import { Button } from '#ui/controls/button.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { NativeActionMenu } from '#ui/controls/native-action-menu.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { askToDelete } from './sample-alerts.ts';
import { longName, longText } from './sample-texts.ts';

export function ActionLayers() {
  const [visible, setVisible] = useState(false);
  const edit = i18n.t('hosts:actions.edit');
  const remove = i18n.t('hosts:actions.delete');
  const report = () => toast.message(edit);
  return (
    <>
      <Button variant="secondary" label="Action sheet" onClick={() => setVisible(true)} />
      <ActionSheet
        visible={visible}
        title={longName}
        description="root@127.0.0.1:22"
        onClose={() => setVisible(false)}
        actions={[
          {
            key: 'open',
            label: i18n.t('hosts:actions.openSession', { protocol: 'SSH' }),
            icon: SquareTerminal,
            onPress: report,
          },
          { key: 'edit', label: edit, icon: Pencil, detail: longText, onPress: report },
          { key: 'wait', label: i18n.t('hosts:actions.sftp'), icon: Pencil, disabled: true, onPress: report },
          { key: 'delete', label: remove, icon: Trash2, tone: 'danger', onPress: askToDelete },
        ]}
      />
      <NativeActionMenu
        themeVariant="dark"
        actions={[
          { id: 'edit', title: edit, icon: Pencil, onPress: report },
          { id: 'delete', title: remove, icon: Trash2, destructive: true, disabled: true },
        ]}
      >
        <IconButton icon={Ellipsis} accessibilityLabel="Action menu" />
      </NativeActionMenu>
    </>
  );
}
