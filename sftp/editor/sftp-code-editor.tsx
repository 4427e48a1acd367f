import { useEffect, useEffectEvent, useState } from 'react';
import { hostAddress } from '#contract/host-addresses.ts';
import { AppError } from '#core/errors/app-error.ts';
import { i18n } from '#core/localization/i18n.ts';
import { ForeignFrame } from '#ui/controls/foreign-frame.tsx';
import { useAppTheme } from '#ui/theme/app-theme.tsx';
import { connectEditor, type Editor } from './connect-editor.ts';
import { detectSFTPCodeLanguage } from './detect-sftp-code-language.ts';
import { type EditorState, type EditorTexts, editorTextNames } from './page/editor-protocol.ts';
import styles from './sftp-code-editor.module.css';

interface SFTPCodeEditorProps {
  title: string;
  fileName: string;
  /** Null while it is read: the editor can be loaded meanwhile. */
  text: string | null;
  /** Without colours and marks, which take hours in some texts. */
  isPlain: boolean;
  editable: boolean;
  wordWrap: boolean;
  /** The text stands in the editor, which takes calls from now on. */
  onReady: (editor: Editor) => void;
  onChange: (state: EditorState) => void;
  onSave: () => void;
  /** It can't show the text, or doesn't answer any more. */
  onFailed: (reason: unknown) => void;
  onError: (error: unknown) => void;
}

/** How long the editor may take to load, and then be busy. Milliseconds. */
const loadingLimit = 30_000;
const busyLimit = 10_000;

/** One file in the editor's frame. The file keeps its text there until somebody asks for it. */
export function SFTPCodeEditor({
  title,
  fileName,
  text,
  isPlain,
  editable,
  wordWrap,
  onReady,
  onChange,
  onSave,
  onFailed,
  onError,
}: SFTPCodeEditorProps) {
  const { colorScheme } = useAppTheme();
  const [page, setPage] = useState<string | null>(null);
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  const [editor, setEditor] = useState<Editor | null>(null);
  const ready = useEffectEvent(onReady);
  const change = useEffectEvent(onChange);
  const save = useEffectEvent(onSave);
  const fail = useEffectEvent(onFailed);
  const report = useEffectEvent(onError);

  useEffect(() => {
    loadPage().then(setPage, fail);
  }, []);

  useEffect(() => {
    if (!frame) return;
    const next = connectEditor(frame, {
      contentChange: (state) => change(state),
      save: () => save(),
      error: (message) => report(new Error(message)),
    });
    next.call('setTexts', editorTexts()).then(() => setEditor(next), fail);
    return () => next.close();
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
    editor?.call('setTheme', colorScheme).catch(fail);
  }, [editor, colorScheme]);
  useEffect(() => {
    editor?.call('setWordWrap', wordWrap).catch(fail);
  }, [editor, wordWrap]);
  useEffect(() => {
    editor?.call('setEditable', editable).catch(fail);
  }, [editor, editable]);
  useEffect(() => {
    if (text !== null) {
      editor
        ?.call('resetValue', text, detectSFTPCodeLanguage(fileName), isPlain)
        .then(() => ready(editor), fail);
    }
    let hasAnswered = false;
    const ask = () => {
      hasAnswered = false;
      editor?.call('answer').then(() => {
        hasAnswered = true;
      }, fail);
    };
    ask();
    const watch = setInterval(
      () => {
        if (hasAnswered) return ask();
        const reason = editor ? new AppError('sftp:editor.tooHard') : new Error('The editor did not load.');
        editor?.close(reason);
        fail(reason);
      },
      editor ? busyLimit : loadingLimit,
    );
    return () => clearInterval(watch);
  }, [editor, text, isPlain, fileName]);

  return <ForeignFrame title={title} className={styles.frame} content={page} onLoad={setFrame} />;
}

const editorTexts = () =>
  Object.fromEntries(
    editorTextNames.map((name) => [name, i18n.t(`sftp:editor.page.${name}`)]),
  ) as EditorTexts;

async function loadPage(): Promise<string> {
  const response = await fetch(hostAddress.editor, { cache: 'no-cache' });
  if (!response.ok) throw new Error(`The editor can't be loaded (${response.status}).`);
  return response.text();
}
