import { about } from './about';
import { activity } from './activity';
import { admin } from './admin';
import { bots } from './bots';
import { channels } from './channels';
import { extensions } from './extensions';
import type { Feature } from './feature';
import { files } from './files';
import { forum } from './forum';
import { icons } from './icons';
import { info } from './info';
import { invite } from './invite';
import { media } from './media';
import { newsFeature } from './news';
import { permissions } from './permissions';
import { plugins } from './plugins';
import { pokes } from './pokes';
import { sounds } from './sounds';
import { reports } from './reports';
import { serverForm } from './serverForm';
import { serverList } from './serverList';
import { spatial } from './spatial';
import { statusItemsFeature } from './statusItems';
import { updates } from './updates';

// All features. Menus list their entries in this order.
export const features: Feature[] = [
  pokes,
  media,
  info,
  invite,
  files,
  bots,
  channels,
  serverForm,
  forum,
  admin,
  permissions,
  icons,
  sounds,
  activity,
  spatial,
  extensions,
  plugins,
  statusItemsFeature,
  newsFeature,
  serverList,
  reports,
  updates,
  about,
];
