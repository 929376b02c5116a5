import type { Server } from '../../stores/servers';

// What each tool of the administration's window is given.
export interface ToolProps {
  server: Server;
  params: URLSearchParams;
}
