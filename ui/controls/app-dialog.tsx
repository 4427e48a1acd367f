import { AppModal, type AppModalProps } from './app-modal.tsx';

/** A small frame in the middle, as high as its content. For a plain question there are alerts. */
export const AppDialog = (props: AppModalProps) => <AppModal {...props} presentation="dialog" />;
