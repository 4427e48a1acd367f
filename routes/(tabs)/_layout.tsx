import { AppTabs } from '#ui/navigation/app-tabs.tsx';

export const TabsLayout = () => <AppTabs />;
