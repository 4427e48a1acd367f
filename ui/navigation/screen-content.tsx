/*
 * Draws the loaded component of a path and catches what it throws while rendering. A page with a
 * retry button then takes its place until a retry clears the failure.
 */
import { Component, type ReactNode } from 'react';
import { EmptyState } from '#ui/controls/empty-state.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { Screen } from '#ui/controls/screen.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from './navigation.ts';
import { isTabPath, type Path } from './paths.ts';
import { loadedScreen, loadScreen } from './routes.ts';

/** A screen that fails takes none of the others with it. */
export class ScreenContent extends Component<{ path: Path }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render(): ReactNode {
    const { path } = this.props;
    if (this.state.hasFailed) return <ScreenFailure path={path} onRetry={this.retry} />;
    return <LoadedScreen path={path} />;
  }

  /**
   * An arrow function keeps `this` when handed on as `onRetry`. `loadScreen` logs a failed load
   * instead of rejecting, so the flag is cleared either way; if the component is still absent,
   * `loadedScreen` throws and the failure page returns.
   */
  private retry = async () => {
    await loadScreen(this.props.path);
    this.setState({ hasFailed: false });
  };
}

/**
 * A component of its own, because a boundary catches only what its children throw, not its own
 * `render`.
 */
function LoadedScreen({ path }: { path: Path }) {
  const Content = loadedScreen(path);
  return <Content />;
}

function ScreenFailure({ path, onRetry }: { path: Path; onRetry: () => void }) {
  const { t } = useTranslation('page');
  const { t: common } = useTranslation('common');
  return (
    <Screen>
      <NavigationBar title="" backHidden={isTabPath(path)} onBack={navigation.back} />
      <EmptyState
        title={t('screenFailed.title')}
        description={t('screenFailed.description')}
        actionLabel={common('actions.retry')}
        onAction={onRetry}
      />
    </Screen>
  );
}
