import { Component, type ComponentType, Fragment, type ReactNode } from 'react';
import { t } from '../texts';

interface GuardedProps {
  around?: ComponentType<{ children: ReactNode }>; // drawn around the error notice, such as a window frame
  // A value that says what the children show. If they could not be drawn, they are drawn again when this
  // value changes.
  about?: unknown;
  children: ReactNode;
}

// An error boundary: if a view cannot be drawn, a short notice replaces it, and everything around it keeps
// working.
export class Guarded extends Component<GuardedProps, { failed: boolean }> {
  state = { failed: false };
  static getDerivedStateFromError = () => ({ failed: true });

  componentDidUpdate({ about }: GuardedProps): void {
    if (this.state.failed && about !== this.props.about) this.setState({ failed: false });
  }

  render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    const Around = this.props.around ?? Fragment;
    return (
      <Around>
        <p className="hint broken-view" role="alert">
          {t('common.broken')}{' '}
          <button className="link-btn" onClick={() => this.setState({ failed: false })}>
            {t('common.tryAgain')}
          </button>
        </p>
      </Around>
    );
  }
}
