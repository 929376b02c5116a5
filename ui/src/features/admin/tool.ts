import type { Server } from '../../stores/servers';

// The props of each tool in the administration window.
export interface ToolProps {
  server: Server;
  params: URLSearchParams;
}
