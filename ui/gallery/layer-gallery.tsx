import { Pencil, SquareTerminal, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { ActionSheet } from '../controls/action-sheet.tsx';
import { alertQueue } from '../controls/alert-queue.ts';
import { AppSheet } from '../controls/app-sheet.tsx';
import { Button } from '../controls/button.tsx';
import { Input } from '../controls/form-input.tsx';
import { NavigationBar } from '../controls/navigation-bar.tsx';
import { PageScroll } from '../controls/page-scroll.tsx';
import { Screen } from '../controls/screen.tsx';
import { toast } from '../controls/toast.tsx';

const nothing = () => {};

const deleteQuestion = {
  title: 'Delete host?',
  message: 'Delete “web-01”? Linked credentials will not be deleted.',
  buttons: [
    { id: 'cancel', label: 'Cancel', role: 'cancel' },
    { id: 'delete', label: 'Delete', role: 'destructive' },
  ],
  dismissible: true,
} as const;

const hostKeyQuestion = {
  title: 'The host key has changed',
  message: 'SHA256:2uE7rVnG3nEXyTq7qUFoWvXo3QbTPmX2Jq0Yk3vJ1Rk',
  buttons: [
    { id: 'once', label: 'Connect once', role: 'default' },
    { id: 'trust', label: 'Trust the new key', role: 'destructive' },
    { id: 'cancel', label: 'Cancel', role: 'cancel' },
  ],
  dismissible: false,
} as const;

export function LayerGallery() {
  const [layer, setLayer] = useState<'actions' | 'sheet' | null>(null);
  const close = () => setLayer(null);
  const ask = async (question: typeof deleteQuestion | typeof hostKeyQuestion) => {
    const choice = await alertQueue.show<string>({ ...question, buttons: [...question.buttons] });
    toast.message(`Answer: ${choice}`);
  };
  return (
    <Screen>
      <PageScroll>
        <Button variant="secondary" label="Action sheet" onClick={() => setLayer('actions')} />
        <Button variant="secondary" label="Sheet with a field" onClick={() => setLayer('sheet')} />
        <Button variant="secondary" label="Alert with two buttons" onClick={() => ask(deleteQuestion)} />
        <Button
          variant="secondary"
          label="Alert that must be answered"
          onClick={() => ask(hostKeyQuestion)}
        />
        <Button variant="secondary" label="Success" onClick={() => toast.success('Public key copied')} />
        <Button
          variant="secondary"
          label="Failure"
          onClick={() =>
            toast.error('Upload failed', { description: 'The server has closed the connection.' })
          }
        />
        <ActionSheet
          visible={layer === 'actions'}
          title="web-01"
          description="root@192.0.2.10:22"
          onClose={close}
          actions={[
            {
              key: 'open',
              label: 'Open SSH session',
              icon: SquareTerminal,
              onPress: () => toast.message('Open'),
            },
            {
              key: 'edit',
              label: 'Edit host',
              icon: Pencil,
              detail: 'Name, address, sign-in',
              onPress: nothing,
            },
            { key: 'wait', label: 'Not now', icon: Pencil, disabled: true, onPress: nothing },
            {
              key: 'delete',
              label: 'Delete host',
              icon: Trash2,
              tone: 'danger',
              onPress: () => ask(deleteQuestion),
            },
          ]}
        />
        <AppSheet visible={layer === 'sheet'} accessibilityLabel="Sign in" keyboardAware onClose={close}>
          <NavigationBar variant="sheet" title="Sign in" onBack={close} />
          <div style={{ display: 'grid', gap: 16, padding: '8px 16px 24px' }}>
            <Input placeholder="Password" type="password" />
            <Button label="Ask something above the sheet" onClick={() => ask(hostKeyQuestion)} />
            <Button variant="secondary" label="Ask lightly" onClick={() => ask(deleteQuestion)} />
          </div>
        </AppSheet>
      </PageScroll>
    </Screen>
  );
}
