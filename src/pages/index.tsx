import { rendererEntry } from '../app/frame/page';

rendererEntry();
