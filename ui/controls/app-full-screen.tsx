import { AppModal, type AppModalProps } from './app-modal.tsx';

/** Fills the window, above everything else: a viewer, an editor. */
export const AppFullScreen = (props: AppModalProps) => <AppModal {...props} presentation="fullScreen" />;
