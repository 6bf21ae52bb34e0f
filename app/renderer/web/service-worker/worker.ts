// Each module listens to the events of its own task.
import './kept-pages';
import './notifications';
