import { useEffect, useEffectEvent, useState } from 'react';
import { hostAddress } from '#contract/host-addresses.ts';
import { i18n } from '#core/localization/i18n.ts';
import { useAppTheme } from '#ui/theme/app-theme.tsx';
import { connectEditor, type Editor } from './connect-editor.ts';
import { detectSFTPCodeLanguage } from './detect-sftp-code-language.ts';
import { type EditorState, type SearchTexts, searchTextNames } from './page/editor-protocol.ts';
import styles from './sftp-code-editor.module.css';

interface SFTPCodeEditorProps {
  title: string;
  fileName: string;
  /** Null while it is read: the editor can be loaded meanwhile. */
  text: string | null;
  editable: boolean;
  wordWrap: boolean;
  /** The text stands in the editor, which takes calls from now on. */
  onReady: (editor: Editor) => void;
  onChange: (state: EditorState) => void;
  onSave: () => void;
  onError: (error: unknown) => void;
}

/** A page that hasn't answered by then never will. Milliseconds. */
const handshakeLimit = 30_000;

/** One file in the editor's frame. The file keeps its text there until somebody asks for it. */
export function SFTPCodeEditor({
  title,
  fileName,
  text,
  editable,
  wordWrap,
  onReady,
  onChange,
  onSave,
  onError,
}: SFTPCodeEditorProps) {
  const { colorScheme } = useAppTheme();
  const [page, setPage] = useState<string | null>(null);
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  const [editor, setEditor] = useState<Editor | null>(null);
  const ready = useEffectEvent(onReady);
  const change = useEffectEvent(onChange);
  const save = useEffectEvent(onSave);
  const report = useEffectEvent(onError);

  useEffect(() => {
    loadPage().then(setPage, report);
  }, []);

  useEffect(() => {
    if (!frame) return;
    const next = connectEditor(frame, {
      contentChange: (state) => change(state),
      save: () => save(),
      error: (message) => report(new Error(message)),
    });
    const timer = setTimeout(() => report(new Error('The editor did not load.')), handshakeLimit);
    next.call('setTexts', searchTexts()).then(() => {
      clearTimeout(timer);
      setEditor(next);
    }, report);
    return () => {
      clearTimeout(timer);
      next.close();
    };
  }, [frame]);

  // For the browser, a focused frame takes the focus from the window. Messages would wait for it to come back.
  useEffect(() => {
    const keepFocus = () => {
      if (document.activeElement === frame) dispatchEvent(new FocusEvent('focus'));
    };
    addEventListener('blur', keepFocus);
    return () => removeEventListener('blur', keepFocus);
  }, [frame]);

  useEffect(() => {
    editor?.call('setTheme', colorScheme).catch(report);
  }, [editor, colorScheme]);
  useEffect(() => {
    editor?.call('setWordWrap', wordWrap).catch(report);
  }, [editor, wordWrap]);
  useEffect(() => {
    editor?.call('setEditable', editable).catch(report);
  }, [editor, editable]);
  useEffect(() => {
    if (!editor || text === null) return;
    editor.call('resetValue', text, detectSFTPCodeLanguage(fileName)).then(() => ready(editor), report);
  }, [editor, text, fileName]);

  if (!page) return null;
  return (
    <iframe
      title={title}
      className={styles.frame}
      srcDoc={page}
      // Without a right to the app's origin: what runs there has no storage and can't reach the app.
      sandbox="allow-scripts"
      onLoad={({ currentTarget }) => setFrame(currentTarget)}
    />
  );
}

const searchTexts = () =>
  Object.fromEntries(
    searchTextNames.map((name) => [name, i18n.t(`sftp:editor.find.${name}`)]),
  ) as SearchTexts;

let loadedPage: Promise<string> | null = null;

function loadPage(): Promise<string> {
  loadedPage ??= fetch(hostAddress.editor, { cache: 'no-cache' }).then((response) => {
    if (!response.ok) throw new Error(`The editor can't be loaded (${response.status}).`);
    return response.text();
  });
  loadedPage.catch(() => {
    loadedPage = null;
  });
  return loadedPage;
}
