import { useEffect } from 'react';
import { send } from '../../backend/backend';
import { ResizeEdges, titleBarHandlers, WindowButtons } from '../../components/WindowFrame';

export default function MainWindow() {
  useEffect(() => send('app:focus-main-window'), []);
  return (
    <div className="app-shell">
      <header className="menu-bar" {...titleBarHandlers}>
        <WindowButtons />
      </header>
      <ResizeEdges />
    </div>
  );
}
