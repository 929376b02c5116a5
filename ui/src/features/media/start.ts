import { startSessions } from './sessions';
import { endShares, startShares } from './shares';
import { startWatching, stopWatching } from './watched';

startShares();
startWatching();
startSessions((server) => {
  endShares(server);
  stopWatching(server);
});
