import { AppModal, type AppModalProps } from './app-modal.tsx';

/** Content that nearly fills the window: a form, a picker, a panel of tools. */
export const AppPageSheet = (props: AppModalProps) => <AppModal {...props} presentation="pageSheet" />;
